import type { Family, MoreEntries, ProtoEntries } from "../sets.ts";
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
import { glbpFamily } from "./glbp.ts";
import { hartipFamily } from "./hartip.ts";
import { homeplugFamily } from "./homeplug.ts";
import { hsrpFamily } from "./hsrp.ts";
import { hsrPrpFamily, prpTrailer } from "./hsrprp.ts";
import { http, httpFamily } from "./http.ts";
import { iec104Family } from "./iec104.ts";
import { iec61850Family } from "./iec61850.ts";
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
import { srtpFamily } from "./srtp.ts";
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
 * Every family of protocols: those that `protocols` answers, which are tried first, and those of
 * `moreProtocols`.
 */
export const families = {
  proto: [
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
  ],
  more: [
    adpFamily,
    a429Family,
    a825Family,
    autosarPduFamily,
    bfdFamily,
    bgpFamily,
    capwapFamily,
    cclinkFamily,
    ccsdsFamily,
    dhcpv6Family,
    disFamily,
    dlmsFamily,
    dlrFamily,
    dtlsFamily,
    eapolFamily,
    eigrpFamily,
    ffhseFamily,
    glbpFamily,
    homeplugFamily,
    hsrpFamily,
    hsrPrpFamily,
    igmpFamily,
    ipsecFamily,
    ipslaFamily,
    irig106Family,
    isakmpFamily,
    knxFamily,
    l2tpFamily,
    lacpFamily,
    ldpFamily,
    llcFamily,
    lonipFamily,
    loopFamily,
    macsecFamily,
    matterFamily,
    mbusFamily,
    mmsFamily,
    modbusRtuFamily,
    mqttsnFamily,
    mrpFamily,
    nbnsFamily,
    netflowFamily,
    ospfFamily,
    pcpFamily,
    pimFamily,
    alarmFamily,
    pppoeFamily,
    ptcpFamily,
    quicFamily,
    radiusFamily,
    rdpFamily,
    redirects,
    rgooseFamily,
    ripFamily,
    rmcpFamily,
    rtpsFamily,
    sercosFamily,
    slmpFamily,
    smbFamily,
    srtpFamily,
    sshFamily,
    stanagFamily,
    stunFamily,
    synchrophasorFamily,
    tacacsFamily,
    telnetFamily,
    textServicesFamily,
    ttethernetFamily,
    uadpFamily,
    vrrpFamily,
    websocketFamily,
    wolFamily,
    zabbixFamily,
  ],
} satisfies Record<string, readonly Family[]>;

/** The dissectors that others call by name. */
export const entries: { readonly proto: ProtoEntries; readonly more: MoreEntries } = {
  proto: { dns, http, tftp, tls },
  more: { ah, llc, adp, a429, ecatMailbox, alarm, ptcp, prpTrailer },
};
