#include "labframes.h"

namespace {

constexpr uint32_t headers = 42;  // Ethernet, IPv4 and UDP
constexpr uint32_t fcs = 4;
constexpr uint16_t plainPort = 50000;
enum TcpFlags : uint8_t { Fin = 0x01, Syn = 0x02, Rst = 0x04, Psh = 0x08, Ack = 0x10 };

// A client asks and a server answers; both frames are written side by side.
struct Talk {
  Way way;
  bool answers;

  const Bytes& said(const Bytes& question, const Bytes& answer) const {
    return answers ? answer : question;
  }
  Bytes udp(uint16_t client, uint16_t server, const Bytes& question, const Bytes& answer,
            Family family = Family::V4) const {
    return way.udp(answers ? server : client, answers ? client : server, said(question, answer),
                   family);
  }
  Bytes tcp(uint16_t server, uint8_t flags, const Bytes& question = {},
            const Bytes& answer = {}) const {
    constexpr uint16_t client = 40000;
    const uint8_t both = answers ? uint8_t(flags | Ack) : flags;
    return way.tcp(answers ? server : client, answers ? client : server, both,
                   said(question, answer));
  }
  Talk toGroup(const Host& group) const { return {{way.from, group}, answers}; }
  Talk inVlan(uint16_t id) const { return {{way.from, way.to, id}, answers}; }
};

const Host everybody = {{0xff, 0xff, 0xff, 0xff, 0xff, 0xff}, {255, 255, 255, 255}};
const Host mdnsGroup = {{0x01, 0x00, 0x5e, 0x00, 0x00, 0xfb}, {224, 0, 0, 251}};
const Host igmpGroup = {{0x01, 0x00, 0x5e, 0x01, 0x01, 0x01}, {239, 1, 1, 1}};
const Host allSystems = {{0x01, 0x00, 0x5e, 0x00, 0x00, 0x01}, {224, 0, 0, 1}};
const Host dhcpv6Group = {{0x33, 0x33, 0x00, 0x01, 0x00, 0x02}, {}};
const Host lldpGroup = {{0x01, 0x80, 0xc2, 0x00, 0x00, 0x0e}, {}};

Bytes arp(const Way& way, uint8_t operation, const Host& target) {
  Bytes message = hex("0001 0800 0604 0000");
  message[7] = operation;
  const auto add = [&](const uint8_t* from, size_t length) {
    message.insert(message.end(), from, from + length);
  };
  add(way.from.mac, 6);
  add(way.from.ip, 4);
  const uint8_t unknown[6] = {};
  add(operation == 1 ? unknown : target.mac, 6);
  add(target.ip, 4);
  return way.ethernet(0x0806, message);
}

Bytes arpTalk(const Talk& talk) {
  if (talk.answers) return arp(talk.way, 2, talk.way.to);
  return arp({talk.way.from, everybody}, 1, talk.way.to);
}

Bytes dhcp(const Talk& talk) {
  Bytes message = talk.said(hex("0101 0600"), hex("0201 0600")) + hex("1234 5678 0000 0000");
  const Host& client = talk.answers ? talk.way.to : talk.way.from;
  message.insert(message.end(), client.ip, client.ip + 4);
  message.resize(28);
  message.insert(message.end(), client.mac, client.mac + 6);
  message.resize(236);
  message = message + hex("6382 5363") + talk.said(hex("3501 08"), hex("3501 05 3604 0a00 0014")) +
            Bytes{0xff};
  message.resize(300);
  return talk.toGroup(everybody).udp(68, 67, message, message);
}

Bytes tlsRecord(uint32_t length) {
  Bytes record = hex("1703 0300 00") + filler(length - 5);
  put16(record, 3, length - 5);
  return record;
}

Bytes httpPage() {
  return text("HTTP/1.1 200 OK\r\nContent-Type: text/plain\r\nContent-Length: 512\r\n\r\n") +
         Bytes(512, '.');
}

Bytes sip(const Talk& talk) {
  const Bytes fields = text(
      "Via: SIP/2.0/UDP 10.0.0.5:5060;branch=z9hG4bK1\r\nFrom: <sip:a@10.0.0.5>;tag=1\r\n"
      "To: <sip:b@10.0.0.20>\r\nCall-ID: 1@10.0.0.5\r\nCSeq: 1 OPTIONS\r\nMax-Forwards: 70\r\n"
      "Content-Length: 0\r\n\r\n");
  return talk.udp(5060, 5060, text("OPTIONS sip:b@10.0.0.20 SIP/2.0\r\n") + fields,
                  text("SIP/2.0 200 OK\r\n") + fields);
}

Bytes vxlan(const Way& way, uint8_t network, const Bytes& inner) {
  return way.udp(plainPort, 4789, hex("0800 0000 0000") + Bytes{network, 0} + inner);
}

Bytes plain(const Talk& talk, uint32_t length) {
  const Bytes payload = filler(length - headers);
  return talk.udp(plainPort, plainPort + 1, payload, payload);
}

using Make = Bytes (*)(const Talk&);
const Make exchanges[] = {
    arpTalk,
    [](const Talk& talk) {
      const Bytes payload = hex("0001 0001") + filler(56);
      return talk.way.icmp(talk.answers ? 0 : 8, payload);
    },
    [](const Talk& talk) { return talk.tcp(443, Syn); },
    [](const Talk& talk) {
      const Bytes question = hex("1234 0100 0001 0000 0000 0000 03") + text("www") + hex("07") +
                             text("example") + hex("03") + text("org") + hex("00 0001 0001");
      Bytes answer = question + hex("c00c 0001 0001 0000 012c 0004 c000 0201");
      put16(answer, 2, 0x8180);
      put16(answer, 6, 1);
      return talk.udp(plainPort, 53, question, answer);
    },
    [](const Talk& talk) {
      return talk.tcp(80, Psh | Ack, text("GET / HTTP/1.1\r\nHost: www.example.org\r\n\r\n"),
                      httpPage());
    },
    [](const Talk& talk) { return talk.tcp(443, Psh | Ack, tlsRecord(1460), tlsRecord(1460)); },
    [](const Talk& talk) { return talk.tcp(80, Fin | Ack); },
    [](const Talk& talk) { return talk.tcp(80, Rst); },
    [](const Talk& talk) {
      return talk.way.tcp(talk.answers ? 80 : 40000, talk.answers ? 40000 : 80, Ack, {}, 0);
    },
    [](const Talk& talk) { return plain(talk, 1254); },
    [](const Talk& talk) {
      const Bytes time = hex("0000 0000 0000 0010 0a00 0014") + Bytes(32);
      return talk.udp(123, 123, hex("2302 06ec") + time, hex("2402 06ec") + time);
    },
    dhcp,
    [](const Talk& talk) {
      return talk.tcp(21, Psh | Ack, text("USER guest\r\n"), text("230 Logged in\r\n"));
    },
    [](const Talk& talk) {
      return talk.tcp(22, Psh | Ack, text("SSH-2.0-Client\r\n"), text("SSH-2.0-Server\r\n"));
    },
    sip,
    [](const Talk& talk) { return talk.tcp(445, Ack); },
    [](const Talk& talk) {
      const Bytes packet = Bytes{0x40} + filler(119);
      return talk.udp(plainPort, 443, packet, packet);
    },
    [](const Talk& talk) { return plain(talk.inVlan(10), 590); },
    [](const Talk& talk) {
      return talk.udp(plainPort, 161,
                      hex("3026 0201 01 0406") + text("public") +
                          hex("a019 0201 01 0201 00 0201 00 300e 300c 0608 2b06 0102 0101 0100 0500"),
                      hex("3029 0201 01 0406") + text("public") +
                          hex("a21c 0201 01 0201 00 0201 00 3011 300f 0608 2b06 0102 0101 0100 0403") +
                          text("sim"));
    },
    [](const Talk& talk) {
      const Bytes name = hex("05") + text("_http") + hex("04") + text("_tcp") + hex("05") +
                         text("local") + hex("00 000c 0001");
      const Bytes record = name + hex("0000 0078 0006 03") + text("sim") + hex("c00c");
      return talk.toGroup(mdnsGroup).udp(5353, 5353, hex("0000 0000 0001 0000 0000 0000") + name,
                                         hex("0000 8400 0000 0001 0000 0000") + record);
    },
    [](const Talk& talk) {
      return talk.toGroup(dhcpv6Group)
          .udp(546, 547, hex("0b12 3456 0008 0002 0000"),
               hex("0712 3456 0002 000a 0003 0001 0200 0000 0014"), Family::V6);
    },
    [](const Talk& talk) { return talk.tcp(3389, Ack); },
    [](const Talk& talk) {
      const Bytes line = text("<134>1 2025-03-17T08:30:15Z lab simulation - - - all is well");
      return talk.udp(plainPort, 514, line, line);
    },
    [](const Talk& talk) {
      return vxlan(talk.way, 100, Way{host(31), host(32)}.icmp(8, hex("0002 0001") + filler(32)));
    },
    [](const Talk& talk) { return talk.tcp(389, Ack); },
    [](const Talk& talk) { return talk.tcp(88, Ack); },
    [](const Talk& talk) {
      // What is sent from this port later on counts as part of the transfer.
      constexpr uint16_t transferPort = 50069;
      return talk.udp(transferPort, 69, hex("0001") + text("notes.txt") + hex("00") +
                                            text("octet") + hex("00"),
                      hex("0003 0001") + text("some notes"));
    },
    [](const Talk& talk) { return talk.tcp(23, Psh | Ack, text("guest\r\n"), text("login: ")); },
    [](const Talk& talk) {
      const Bytes rest = hex("0200 0000 0000 0000 0000 0000 0000 0000 0200 00ff fe00 00aa 0001 0001");
      const Bytes time = hex("0000 67d7 de77 0000 0000");
      return talk.udp(319, 319, hex("0002 002c 0000") + rest + hex("0000") + time,
                      hex("0102 002c 0000") + rest + hex("017f") + time);
    },
    [](const Talk& talk) {
      const Bytes flow = hex(
          "0005 0001 0000 ea60 67d7 de77 0000 0000 0000 0001 0000 0000"
          "0a00 0005 0a00 0014 0000 0000 0001 0002 0000 000a 0000 2710 0000 03e8 0000 07d0"
          "c350 0050 0018 0600 0000 0000 1818 0000");
      return talk.udp(plainPort, 2055, flow, flow);
    },
    [](const Talk& talk) {
      const Bytes peers = hex("0102 0304 0506 0708 1112 1314 1516 1718");
      return talk.udp(500, 500, peers + hex("0020 2508 0000 0002 0000 001c"),
                      peers + hex("0020 2520 0000 0002 0000 001c"));
    },
    [](const Talk& talk) {
      return talk.toGroup(lldpGroup)
          .way.ethernet(0x88cc, hex("0207 0402 0000 0000 aa 0402 0731 0602 0078 0000"));
    },
    [](const Talk& talk) {
      constexpr uint8_t encrypted = 50;
      return talk.way.ip(encrypted, hex("0000 1000 0000 0001") + filler(104));
    },
    [](const Talk& talk) {
      constexpr uint8_t igmp = 2;
      return talk.answers ? talk.toGroup(allSystems).way.ip(igmp, hex("1164 ee9b 0000 0000"))
                          : talk.toGroup(igmpGroup).way.ip(igmp, hex("1600 f9fc ef01 0101"));
    },
    [](const Talk& talk) {
      return talk.way.icmp(talk.answers ? 129 : 128, hex("0003 0001") + filler(48), Family::V6);
    },
    [](const Talk& talk) { return plain(talk.inVlan(20), 210); },
    [](const Talk& talk) { return plain(talk.inVlan(4094), 60); },
    [](const Talk& talk) { return plain(talk, 418); },
    [](const Talk& talk) { return plain(talk, 1050); },
    [](const Talk& talk) { return plain(talk, 1514); },
};

const Host server = host(20);

Talk talkOf(int port, uint8_t client) {
  const bool answers = port == 1;
  return {answers ? Way{server, host(client)} : Way{host(client), server}, answers};
}

}  // namespace

std::vector<ReadyFrame> labFrames(int port) {
  std::vector<ReadyFrame> frames;
  uint8_t client = 5;
  for (const Make make : exchanges) {
    frames.push_back(ready(make(talkOf(port, client))));
    client = client == 10 ? 5 : uint8_t(client + 1);
  }
  return frames;
}

std::vector<ReadyFrame> oddFrames(int port) {
  const Talk talk = talkOf(port, 5);
  Bytes tooShort = plain(talk, 46);
  tooShort.resize(46);
  return {ready(tooShort), ready(plain(talk, 1800)), ready(plain(talk, 128))};
}

ReadyFrame burstFrame(uint8_t sender) { return ready(plain(talkOf(0, sender), 1514)); }

std::vector<ReadyFrame> tunnelFrames() {
  constexpr uint8_t gre = 47, ipInIp = 4;
  const Way outer = {host(1), host(5)};
  const Way inner = {host(31), host(32)};
  const Bytes ping = inner.icmp(8, hex("0004 0001") + filler(56));
  const Bytes datagram = inner.udp(plainPort, plainPort + 1, filler(200));
  return {
      ready(vxlan(outer, 200, datagram)),
      ready(outer.ip(gre, hex("1000 88be 0000 0001 1000 0001 0000 0000") + ping)),
      ready(outer.ip(gre, hex("0000 6558") + datagram)),
      ready(outer.ip(ipInIp, Bytes(datagram.begin() + 14, datagram.end()))),
  };
}

std::vector<ReadyFrame> askingFrames(uint16_t vlan) {
  const Way broadcast = {host(1), everybody, vlan};
  const Way direct = {host(1), host(5), vlan};
  return {ready(arp(broadcast, 1, host(5))),
          ready(direct.icmp(8, hex("0005 0001") + filler(56)))};
}

std::vector<ReadyFrame> plainFrames(int port, const std::vector<uint32_t>& lengths) {
  std::vector<ReadyFrame> frames;
  for (const uint32_t length : lengths) {
    Bytes frame = plain(talkOf(port, 5), length - fcs);
    frame.resize(length - fcs);
    frames.push_back(ready(std::move(frame)));
  }
  return frames;
}
