import { hexOf, printable, txt } from "../bytes.ts";
import { BYTES, type Dissector, field, layer, push, textEdit } from "../nodes.ts";
import type { Family } from "../sets.ts";
import { fixed } from "./rows.ts";
import { textLines } from "./textlines.ts";

// Services whose whole message is a few lines or one piece of text, and the time as one number: RFC
// 862 to 864, 867 and 868, and those of mail, files, printing and discovery.

const LINE_END = /\r?\n$/;

/** The dissector of a service that sends nothing but text or bytes. */
function simpleText(key: string, title: string): Dissector {
  return (ctx, at, end) => {
    const { f } = ctx;
    const plain = printable(f, at, end);
    const text = plain
      ? txt(f, at, end).replace(LINE_END, "")
      : hexOf(f, at, Math.min(at + 32, end));
    const message = field("data", "Data", text, at, end - at);
    message.ed = plain ? textEdit(text) : BYTES;
    push(ctx, layer(key, title, at, end - at)).children.push(message);
  };
}

const echo = simpleText("echo", "Echo");
const daytime = simpleText("daytime", "Daytime Protocol");
const chargen = simpleText("chargen", "Character Generator Protocol");

const time = fixed("time", "Time Protocol", [["time", "Time (seconds since 1900)", 4]]);

export const textServicesFamily: Family = {
  udp: {
    7: echo,
    9: simpleText("discard", "Discard"),
    13: daytime,
    19: chargen,
    37: time,
    1900: textLines("ssdp", "Simple Service Discovery Protocol"),
    3702: simpleText("wsd", "Web Services Dynamic Discovery (SOAP)"),
  },
  tcp: {
    7: echo,
    13: daytime,
    19: chargen,
    21: textLines("ftp", "File Transfer Protocol (FTP)"),
    25: textLines("smtp", "Simple Mail Transfer Protocol"),
    43: simpleText("whois", "WHOIS"),
    110: textLines("pop", "Post Office Protocol"),
    143: textLines("imap", "Internet Message Access Protocol"),
    515: textLines("lpd", "Line Printer Daemon protocol"),
    9100: simpleText("raw_print", "Raw printing (port 9100)"),
  },
  short: {
    echo: "Echo",
    discard: "Discard",
    daytime: "Daytime",
    chargen: "Chargen",
    time: "Time",
    whois: "WHOIS",
    raw_print: "Raw print",
    wsd: "WS-Discovery",
    lpd: "LPD",
    ftp: "FTP",
    smtp: "SMTP",
    pop: "POP",
    imap: "IMAP",
    ssdp: "SSDP",
  },
};
