import type { Family, ProtoEntries } from "../sets.ts";
import { avtpFamily } from "./avtp.ts";
import { bacnetFamily } from "./bacnet.ts";
import { cannelloniFamily } from "./cannelloni.ts";
import { coapFamily } from "./coap.ts";
import { dcerpcFamily } from "./dcerpc.ts";
import { dhcpFamily } from "./dhcp.ts";
import { dnp3Family } from "./dnp3.ts";
import { dns, dnsFamily } from "./dns.ts";
import { doipFamily } from "./doip.ts";
import { enipFamily } from "./enip.ts";
import { ethercatFamily } from "./ethercat.ts";
import { finsFamily } from "./fins.ts";
import { hartipFamily } from "./hartip.ts";
import { http, httpFamily } from "./http.ts";
import { iec104Family } from "./iec104.ts";
import { iec61850Family } from "./iec61850.ts";
import { lldpFamily } from "./lldp.ts";
import { modbusFamily } from "./modbus.ts";
import { mqttFamily } from "./mqtt.ts";
import { ntpFamily } from "./ntp.ts";
import { opcuaFamily } from "./opcua.ts";
import { powerlinkFamily } from "./powerlink.ts";
import { profinetFamily } from "./profinet.ts";
import { rtpFamily } from "./rtp.ts";
import { s7commFamily } from "./s7comm.ts";
import { sipFamily } from "./sip.ts";
import { snmpFamily } from "./snmp.ts";
import { someipFamily } from "./someip.ts";
import { syslogFamily } from "./syslog.ts";
import { tftp, tftpFamily } from "./tftp.ts";
import { tls, tlsFamily } from "./tls.ts";
import { xcpFamily } from "./xcp.ts";

/** The families of the first protocol set. */
export const families: readonly Family[] = [
  avtpFamily,
  bacnetFamily,
  cannelloniFamily,
  coapFamily,
  dcerpcFamily,
  dhcpFamily,
  dnp3Family,
  dnsFamily,
  doipFamily,
  enipFamily,
  ethercatFamily,
  finsFamily,
  hartipFamily,
  httpFamily,
  iec104Family,
  iec61850Family,
  lldpFamily,
  modbusFamily,
  mqttFamily,
  ntpFamily,
  opcuaFamily,
  powerlinkFamily,
  profinetFamily,
  rtpFamily,
  s7commFamily,
  sipFamily,
  snmpFamily,
  someipFamily,
  syslogFamily,
  tftpFamily,
  tlsFamily,
  xcpFamily,
];

/** Its dissectors that others call by name. */
export const entries: ProtoEntries = {
  dns,
  http,
  tftp,
  tls,
};
