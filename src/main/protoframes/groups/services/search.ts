import { ascii, CLIENT, crlf, listeners, type Template, udpFrame } from "../../prim.ts";

const LOOKED_FOR = listeners("239.255.255.250");

const search = (): Buffer =>
  ascii(
    crlf(
      "M-SEARCH * HTTP/1.1",
      "HOST: 239.255.255.250:1900",
      'MAN: "ssdp:discover"',
      "MX: 2",
      "ST: ssdp:all",
      "",
    ),
  );

/** Any device that speaks SOAP. */
const PROBE = [
  '<?xml version="1.0" encoding="utf-8"?>',
  '<s:Envelope xmlns:s="http://www.w3.org/2003/05/soap-envelope"',
  ' xmlns:a="http://schemas.xmlsoap.org/ws/2004/08/addressing"',
  ' xmlns:d="http://schemas.xmlsoap.org/ws/2005/04/discovery"><s:Header>',
  "<a:Action>http://schemas.xmlsoap.org/ws/2005/04/discovery/Probe</a:Action>",
  "<a:MessageID>urn:uuid:4b560000-0000-4000-8000-000000000001</a:MessageID>",
  "<a:To>urn:schemas-xmlsoap-org:ws:2005:04:discovery</a:To>",
  "</s:Header><s:Body><d:Probe/></s:Body></s:Envelope>",
].join("");

export const SEARCH: readonly Template[] = [
  {
    id: "ssdp",
    name: "SSDP search for all devices",
    build: () => udpFrame(CLIENT, LOOKED_FOR, 49152, 1900, search(), { ttl: 2 }),
  },
  {
    id: "wsd",
    name: "WS-Discovery probe",
    build: () => udpFrame(CLIENT, LOOKED_FOR, 49152, 3702, ascii(PROBE), { ttl: 1 }),
  },
];
