import type { Family, ProtoEntries } from "../sets.ts";
import { coapFamily } from "./coap.ts";
import { dhcpFamily } from "./dhcp.ts";
import { dns, dnsFamily } from "./dns.ts";
import { ethercatFamily } from "./ethercat.ts";
import { http, httpFamily } from "./http.ts";
import { iec61850Family } from "./iec61850.ts";
import { lldpFamily } from "./lldp.ts";
import { modbusFamily } from "./modbus.ts";
import { mqttFamily } from "./mqtt.ts";
import { ntpFamily } from "./ntp.ts";
import { powerlinkFamily } from "./powerlink.ts";
import { profinetFamily } from "./profinet.ts";
import { rtpFamily } from "./rtp.ts";
import { sipFamily } from "./sip.ts";
import { snmpFamily } from "./snmp.ts";
import { syslogFamily } from "./syslog.ts";
import { tftp, tftpFamily } from "./tftp.ts";
import { tls, tlsFamily } from "./tls.ts";

/** The families of the first protocol set. */
export const families: readonly Family[] = [
  coapFamily,
  dhcpFamily,
  dnsFamily,
  ethercatFamily,
  httpFamily,
  iec61850Family,
  lldpFamily,
  modbusFamily,
  mqttFamily,
  ntpFamily,
  powerlinkFamily,
  profinetFamily,
  rtpFamily,
  sipFamily,
  snmpFamily,
  syslogFamily,
  tftpFamily,
  tlsFamily, //
];

/** Its dissectors that others call by name. */
export const entries: Partial<ProtoEntries> = {
  dns,
  http,
  tftp,
  tls,
};
