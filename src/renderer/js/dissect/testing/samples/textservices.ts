/*
 * Supplies short messages for simple services, many of them plain text. Where tshark has no
 * reading of its own, the whole sample is left unjudged; where only certain lines differ,
 * exceptions name their paths.
 */
import { fromHex, join, tcp, udp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

const UNKNOWN = "tshark shows it as data";
const ENDS = "tshark counts the line end";
const WORDS = "tshark lists the command and its argument";

/**
 * Daytime, characters and time are answers, so the service's port comes last and 49152 first; the
 * other samples go to the service. Lines are numbered from l0, so the search has l0 to l2 before
 * its empty line. Time is not text but four bytes, high byte first, that count seconds from 1900.
 * The LPD command is a byte of value 2, then the queue's name and a line feed.
 */
export const samples: FamilySamples = {
  samples: [
    { name: "Echo", frame: udp(7, join("hello")), layers: ["echo"] },
    {
      name: "Discard",
      frame: udp(9, fromHex("0102030405")),
      layers: ["discard"],
      unjudged: UNKNOWN,
    },
    { name: "Daytime", frame: udp(49152, join("Wed Dec 30 05:00\r\n"), 13), layers: ["daytime"] },
    { name: "Characters", frame: udp(49152, join("!\"#$%&'()*+\r\n"), 19), layers: ["chargen"] },
    { name: "Time", frame: udp(49152, fromHex("ecf2b770"), 37), layers: ["time"] },
    {
      name: "SSDP search",
      frame: udp(
        1900,
        join('M-SEARCH * HTTP/1.1\r\nHOST: 239.255.255.250:1900\r\nMAN: "ssdp:discover"\r\n\r\n'),
      ),
      layers: ["ssdp"],
      except: { "/ssdp/l0": ENDS, "/ssdp/l1": ENDS, "/ssdp/l2": ENDS },
    },
    {
      name: "WS-Discovery probe",
      frame: udp(3702, join('<?xml version="1.0"?><Envelope/>')),
      layers: ["wsd"],
      unjudged: UNKNOWN,
    },
    {
      name: "FTP command",
      frame: tcp(21, join("USER anonymous\r\n")),
      layers: ["ftp"],
      except: { "/ftp/l0": WORDS },
    },
    {
      name: "SMTP greeting",
      frame: tcp(25, join("EHLO example.org\r\n")),
      layers: ["smtp"],
      except: { "/smtp/l0": WORDS },
    },
    { name: "WHOIS query", frame: tcp(43, join("example.org\r\n")), layers: ["whois"] },
    {
      name: "POP command",
      frame: tcp(110, join("USER anonymous\r\n")),
      layers: ["pop"],
      except: { "/pop/l0": WORDS },
    },
    { name: "IMAP command", frame: tcp(143, join("a1 NOOP\r\n")), layers: ["imap"] },
    { name: "LPD command", frame: tcp(515, join([2], "queue\n")), layers: ["lpd"] },
    {
      name: "Raw printing",
      frame: tcp(9100, join("page\f")),
      layers: ["raw_print"],
      unjudged: UNKNOWN,
    },
  ],
};
