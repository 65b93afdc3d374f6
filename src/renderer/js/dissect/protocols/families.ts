import { type Family, joinFamilies, type MoreEntries, type ProtoEntries } from "../sets.ts";
import { adp, adpFamily } from "./adp.ts";
import { a429, a429Family } from "./arinc429.ts";
import { a825Family } from "./arinc825.ts";
import { autosarPduFamily } from "./autosarpdu.ts";
import { avtpFamily } from "./avtp.ts";
import { bacnetFamily } from "./bacnet.ts";
import { bfdFamily } from "./bfd.ts";
import { bgpFamily } from "./bgp.ts";
import { cannelloniFamily } from "./cannelloni.ts";
import { capwapFamily } from "./capwap.ts";
import { cclinkFamily } from "./cclink.ts";
import { ccsdsFamily } from "./ccsds.ts";
import { coapFamily } from "./coap.ts";
import { dcerpcFamily } from "./dcerpc.ts";
import { dhcpFamily } from "./dhcp.ts";
import { dhcpv6Family } from "./dhcpv6.ts";
import { disFamily } from "./dis.ts";
import { dlmsFamily } from "./dlms.ts";
import { dlrFamily } from "./dlr.ts";
import { dnp3Family } from "./dnp3.ts";
import { dns, dnsFamily } from "./dns.ts";
import { doipFamily } from "./doip.ts";
import { dtlsFamily } from "./dtls.ts";
import { eapolFamily } from "./eapol.ts";
import { ecatMailbox } from "./ecatmailbox.ts";
import { eigrpFamily } from "./eigrp.ts";
import { enipFamily } from "./enip.ts";
import { ethercatFamily } from "./ethercat.ts";
import { ffhseFamily } from "./ffhse.ts";
import { finsFamily } from "./fins.ts";
import { srtpFamily } from "./gesrtp.ts";
import { glbpFamily } from "./glbp.ts";
import { hartipFamily } from "./hartip.ts";
import { homeplugFamily } from "./homeplug.ts";
import { hsrpFamily } from "./hsrp.ts";
import { hsrPrpFamily, prpTrailer } from "./hsrprp.ts";
import { http, httpFamily } from "./http.ts";
import { iec104Family } from "./iec104.ts";
import { gooseFamily, svFamily } from "./iec61850.ts";
import { igmpFamily } from "./igmp.ts";
import { ah, ipsecFamily } from "./ipsec.ts";
import { ipslaFamily } from "./ipsla.ts";
import { irig106Family } from "./irig106.ts";
import { isakmpFamily } from "./isakmp.ts";
import { knxFamily } from "./knx.ts";
import { l2tpFamily } from "./l2tp.ts";
import { lacpFamily } from "./lacp.ts";
import { ldpFamily } from "./ldp.ts";
import { llc, llcFamily } from "./llc.ts";
import { lldpFamily } from "./lldp.ts";
import { lonipFamily } from "./lonip.ts";
import { loopFamily } from "./loop.ts";
import { macsecFamily } from "./macsec.ts";
import { matterFamily } from "./matter.ts";
import { mbusFamily } from "./mbus.ts";
import { mmsFamily } from "./mms.ts";
import { modbusFamily } from "./modbus.ts";
import { modbusRtuFamily } from "./modbusrtu.ts";
import { mqttFamily } from "./mqtt.ts";
import { mqttsnFamily } from "./mqttsn.ts";
import { mrpFamily } from "./mrp.ts";
import { nbnsFamily } from "./nbns.ts";
import { netflowFamily } from "./netflow.ts";
import { ntpFamily } from "./ntp.ts";
import { opcuaFamily } from "./opcua.ts";
import { ospfFamily } from "./ospf.ts";
import { pcpFamily } from "./pcp.ts";
import { pimFamily } from "./pim.ts";
import { alarm, alarmFamily } from "./pnalarm.ts";
import { powerlinkFamily } from "./powerlink.ts";
import { pppoeFamily } from "./pppoe.ts";
import { profinetFamily } from "./profinet.ts";
import { ptcp, ptcpFamily } from "./ptcp.ts";
import { quicFamily } from "./quic.ts";
import { radiusFamily } from "./radius.ts";
import { rdpFamily } from "./rdp.ts";
import { redirects } from "./redirects.ts";
import { rgooseFamily } from "./rgoose.ts";
import { ripFamily } from "./rip.ts";
import { rmcpFamily } from "./rmcp.ts";
import { rtpFamily } from "./rtp.ts";
import { rtpsFamily } from "./rtps.ts";
import { s7commFamily } from "./s7comm.ts";
import { sercosFamily } from "./sercos.ts";
import { sipFamily } from "./sip.ts";
import { slmpFamily } from "./slmp.ts";
import { smbFamily } from "./smb.ts";
import { snmpFamily } from "./snmp.ts";
import { someipFamily } from "./someip.ts";
import { sshFamily } from "./ssh.ts";
import { stanagFamily } from "./stanag4586.ts";
import { stunFamily } from "./stun.ts";
import { synchrophasorFamily } from "./synchrophasor.ts";
import { syslogFamily } from "./syslog.ts";
import { tacacsFamily } from "./tacacs.ts";
import { telnetFamily } from "./telnet.ts";
import { textServicesFamily } from "./textservices.ts";
import { tftp, tftpFamily } from "./tftp.ts";
import { tls, tlsFamily } from "./tls.ts";
import { ttethernetFamily } from "./ttethernet.ts";
import { uadpFamily } from "./uadp.ts";
import { vrrpFamily } from "./vrrp.ts";
import { websocketFamily } from "./websocket.ts";
import { wolFamily } from "./wol.ts";
import { xcpFamily } from "./xcp.ts";
import { zabbixFamily } from "./zabbix.ts";

/**
 * Every family of protocols, and the set that answers for it: `dissect_proto.ts` and
 * `dissect_more.ts` say which protocols are whose.
 */
const FAMILIES: readonly (readonly [set: "proto" | "more", family: Family])[] = [
  ["more", a429Family],
  ["more", a825Family],
  ["more", adpFamily],
  ["more", alarmFamily],
  ["more", autosarPduFamily],
  ["proto", avtpFamily],
  ["proto", bacnetFamily],
  ["more", bfdFamily],
  ["more", bgpFamily],
  ["proto", cannelloniFamily],
  ["more", capwapFamily],
  ["more", cclinkFamily],
  ["more", ccsdsFamily],
  ["proto", coapFamily],
  ["proto", dcerpcFamily],
  ["proto", dhcpFamily],
  ["more", dhcpv6Family],
  ["more", disFamily],
  ["more", dlmsFamily],
  ["more", dlrFamily],
  ["proto", dnp3Family],
  ["proto", dnsFamily],
  ["proto", doipFamily],
  ["more", dtlsFamily],
  ["more", eapolFamily],
  ["more", eigrpFamily],
  ["proto", enipFamily],
  ["proto", ethercatFamily],
  ["more", ffhseFamily],
  ["proto", finsFamily],
  ["more", glbpFamily],
  ["proto", gooseFamily],
  ["proto", hartipFamily],
  ["more", homeplugFamily],
  ["more", hsrpFamily],
  ["more", hsrPrpFamily],
  ["proto", httpFamily],
  ["proto", iec104Family],
  ["more", igmpFamily],
  ["more", ipsecFamily],
  ["more", ipslaFamily],
  ["more", irig106Family],
  ["more", isakmpFamily],
  ["more", knxFamily],
  ["more", l2tpFamily],
  ["more", lacpFamily],
  ["more", ldpFamily],
  ["more", llcFamily],
  ["proto", lldpFamily],
  ["more", lonipFamily],
  ["more", loopFamily],
  ["more", macsecFamily],
  ["more", matterFamily],
  ["more", mbusFamily],
  ["more", mmsFamily],
  ["proto", modbusFamily],
  ["more", modbusRtuFamily],
  ["proto", mqttFamily],
  ["more", mqttsnFamily],
  ["more", mrpFamily],
  ["more", nbnsFamily],
  ["more", netflowFamily],
  ["proto", ntpFamily],
  ["proto", opcuaFamily],
  ["more", ospfFamily],
  ["more", pcpFamily],
  ["more", pimFamily],
  ["proto", powerlinkFamily],
  ["more", pppoeFamily],
  ["proto", profinetFamily],
  ["more", ptcpFamily],
  ["more", quicFamily],
  ["more", radiusFamily],
  ["more", rdpFamily],
  ["more", redirects],
  ["more", rgooseFamily],
  ["more", ripFamily],
  ["more", rmcpFamily],
  ["proto", rtpFamily],
  ["more", rtpsFamily],
  ["proto", s7commFamily],
  ["more", sercosFamily],
  ["proto", sipFamily],
  ["more", slmpFamily],
  ["more", smbFamily],
  ["proto", snmpFamily],
  ["proto", someipFamily],
  ["more", srtpFamily],
  ["more", sshFamily],
  ["more", stanagFamily],
  ["more", stunFamily],
  ["proto", svFamily],
  ["more", synchrophasorFamily],
  ["proto", syslogFamily],
  ["more", tacacsFamily],
  ["more", telnetFamily],
  ["more", textServicesFamily],
  ["proto", tftpFamily],
  ["proto", tlsFamily],
  ["more", ttethernetFamily],
  ["more", uadpFamily],
  ["more", vrrpFamily],
  ["more", websocketFamily],
  ["more", wolFamily],
  ["proto", xcpFamily],
  ["more", zabbixFamily],
];

/** The rows that a set brings to the dispatch tables, and its layers' names. */
export function rowsOf(set: "proto" | "more"): Required<Family> {
  return joinFamilies(FAMILIES.flatMap(([each, family]) => (each === set ? [family] : [])));
}

/** The first layer's short name for each number of a table. */
export function leadsOf(table: "etype" | "ipproto"): Map<number, string> {
  return new Map(
    FAMILIES.flatMap(([, family]) =>
      Object.keys(family[table] ?? {}).map((number) => {
        const [name = ""] = Object.values(family.short);
        return [Number(number), name];
      }),
    ),
  );
}

/** The dissectors that others call by name. */
export const entries: { readonly proto: ProtoEntries; readonly more: MoreEntries } = {
  proto: { dns, http, tftp, tls },
  more: { ah, llc, adp, a429, ecatMailbox, alarm, ptcp, prpTrailer },
};
