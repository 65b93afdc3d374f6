/*
 * Dissects a DNS message into its header, its questions and its answers, within fixed limits on
 * how many are shown. Each record is found by walking: dnsName tells how many bytes a name takes
 * where it stands, and the fixed fields follow at that distance. Authority and additional records
 * are only counted as fields, though dnsPointers walks them too. At the end the pointers of the
 * whole message are stored on the layer, and the editable names learn which of their last bytes
 * other names share.
 */
import { be16, be32, hex, hexOf, ip4, type Names, named, nameOf } from "../bytes.ts";
import {
  BYTES,
  bits,
  type Dissector,
  data,
  type FrameNode,
  field,
  type LengthSite,
  layer,
  lenOf,
  push,
} from "../nodes.ts";
import type { Family } from "../sets.ts";
import { dnsName, dnsPointers, type Name } from "./dnsnames.ts";
import { bytesField } from "./fields.ts";

// Domain Name System: RFC 1035.
//
//  Message   id 2 | flags 2 | questions 2 | answers 2 | authorities 2 | additionals 2 | …
//  Question  name … | type 2 | class 2
//  Answer    name … | type 2 | class 2 | time to live 4 | data length 2 | data …

const HEADER = 12;
const QUESTION_TAIL = 4;
const ANSWER_TAIL = 10;
const MOST_QUESTIONS = 8;
const MOST_ANSWERS = 16;
const IN = 1;
const A = 1;

const RRTYPE: Names = new Map([
  [A, "A"],
  [2, "NS"],
  [5, "CNAME"],
  [6, "SOA"],
  [12, "PTR"],
  [15, "MX"],
  [16, "TXT"],
  [28, "AAAA"],
  [33, "SRV"],
  [41, "OPT"],
  [255, "ANY"],
]);

const RCODE: Names = [
  "No error",
  "Format error",
  "Server failure",
  "No such name",
  "Not implemented",
  "Refused",
];

/**
 * A name with a pointer gets no way of typing set here. One that is spelled out is typed as a name
 * if its text stands for its bytes, and as raw bytes otherwise.
 */
function nameField(key: string, { text, size, pointer, plain }: Name, at: number): FrameNode {
  const made = field(key, "Name", text, at, size);
  if (!pointer) {
    made.ed = plain ? { t: "dnsname" } : BYTES;
  }
  return made;
}

/** Keeps in place what other names of the message have in common with the names typed here. */
function keepTails(fields: readonly FrameNode[], pointers: readonly LengthSite[]): void {
  for (const each of fields) {
    const { ed, start, len, children } = each;
    if (ed?.t === "dnsname") {
      // Turns each pointer target inside the name into the number of bytes from there to the
      // name's end. For "a.bc" at 12 with 6 bytes, a pointer to 14 gives 12 + 6 - 14 = 4: the
      // label "bc" and the closing zero. A target at the very start gives the full length and is
      // left out, as it shares no mere tail.
      const into = pointers.map(({ to }) => start + len - to).filter((n) => n > 0 && n < len);
      // The longest shared tail contains the shorter ones, so keeping it serves every pointer into
      // the name.
      each.ed = into.length > 0 ? { ...ed, tail: Math.max(...into) } : ed;
    }
    keepTails(children, pointers);
  }
}

function question(f: Uint8Array, at: number, name: Name, index: number): FrameNode {
  const o = at + name.size;
  const type = be16(f, o);
  const rrclass = be16(f, o + 2);
  const text = `${name.text}: type ${nameOf(RRTYPE, type) ?? type}`;
  // The first question has keys without a number, "query" and "qname"; later ones are q1 and
  // qname1, q2 and qname2.
  const made = field(index ? `q${index}` : "query", "Query", text, at, name.size + QUESTION_TAIL);
  made.children.push(
    nameField(index ? `qname${index}` : "qname", name, at),
    field("qtype", "Type", named(RRTYPE, type), o, 2),
    field("qclass", "Class", rrclass === IN ? "IN (1)" : rrclass, o + 2, 2),
  );
  return made;
}

function answer(f: Uint8Array, at: number, end: number, name: Name, index: number): FrameNode {
  const o = at + name.size;
  const type = be16(f, o);
  const length = be16(f, o + 8);
  const from = o + ANSWER_TAIL;
  // The data shown ends with the message even if the record claims more. The length site below
  // keeps the claimed end, from + length.
  const to = Math.min(from + length, end);
  // Only an A record with exactly 4 bytes present is shown as an address; other data, or a cut
  // address, is shown in hex.
  const address = type === A && to - from === 4 ? ip4(f, from) : undefined;
  const text = `${name.text}: type ${nameOf(RRTYPE, type) ?? type}, ${address ?? hexOf(f, from, to)}`;
  const made = field(`ans${index}`, "Answer", text, at, to - at);
  made.children.push(
    nameField("name", name, at),
    field("type", "Type", named(RRTYPE, type), o, 2),
    field("class", "Class", be16(f, o + 2), o + 2, 2),
    field("ttl", "Time to live", be32(f, o + 4), o + 4, 4),
    lenOf(field("rdlen", "Data length", length, o + 8, 2), "be16", from, from + length),
    address === undefined
      ? bytesField("rdata", "Data", f, from, to)
      : field("addr", "Address", address, from, 4),
  );
  return made;
}

const kindText = (qr: number) => (qr ? "Message is a response" : "Message is a query");
const rcodeText = (rcode: number) => named(RCODE, rcode);

/**
 * Both bytes are read as one 16-bit number, with positions counted from its lowest bit: 0x8180
 * sets bits 15, 8 and 7, a response with recursion desired and available.
 */
function flags(f: Uint8Array, o: number): FrameNode {
  const made = field("flags", "Flags", hex(be16(f, o), 4), o, 2);
  made.children.push(
    bits(f, "qr", "Response", o, 2, 15, 1, { show: kindText }),
    bits(f, "opcode", "Opcode", o, 2, 11, 4),
    bits(f, "aa", "Authoritative", o, 2, 10, 1),
    bits(f, "tc", "Truncated", o, 2, 9, 1),
    bits(f, "rd", "Recursion desired", o, 2, 8, 1),
    bits(f, "ra", "Recursion available", o, 2, 7, 1),
    bits(f, "z", "Z", o, 2, 6, 1),
    bits(f, "ad", "Answer authenticated", o, 2, 5, 1),
    bits(f, "cd", "Non-authenticated data", o, 2, 4, 1),
    bits(f, "rcode", "Reply code", o, 2, 0, 4, { show: rcodeText }),
  );
  return made;
}

export const dns: Dissector = (ctx, at, end) => {
  // Ends the view where the message ends, so that reads can't take in later bytes of the frame. It
  // starts at 0 to keep offsets equal to those in the frame.
  const f = ctx.f.subarray(0, end);
  if (end - at < HEADER) {
    push(ctx, data(f, at, end, "Truncated DNS"));
    return;
  }
  const questions = be16(f, at + 4);
  const answers = be16(f, at + 6);
  const kind = (f[at + 2] as number) & 0x80 ? "response" : "query";
  const title = `Domain Name System (${kind})`;
  const made = push(ctx, layer("dns", title, at, end - at, ["qname"]));
  const { children } = made;
  children.push(
    field("id", "Transaction ID", hex(be16(f, at), 4), at, 2),
    flags(f, at + 2),
    field("qd", "Questions", questions, at + 4, 2),
    field("an", "Answer RRs", answers, at + 6, 2),
    field("ns", "Authority RRs", be16(f, at + 8), at + 8, 2),
    field("ar", "Additional RRs", be16(f, at + 10), at + 10, 2),
  );
  let o = at + HEADER;
  // Outlives the loop, because answers are read only if this reaches the claimed count. With no
  // questions claimed, both are 0 and the answers start right after the header.
  let asked = 0;
  for (; asked < questions && asked < MOST_QUESTIONS && o < end; asked++) {
    const name = dnsName(f, o, end, at);
    const query = question(f, o, name, asked);
    if (asked === 0) {
      // The first question's name is listed directly under the layer as well. It is the same node
      // as in the query, not a copy, so a change to one shows in both.
      children.push(query.children[0] as FrameNode);
    }
    children.push(query);
    o += name.size + QUESTION_TAIL;
  }
  // Answers stand behind the last question, wherever that is when not all were read.
  for (
    let i = 0;
    asked === questions && i < answers && i < MOST_ANSWERS && o + ANSWER_TAIL < end;
    i++
  ) {
    const name = dnsName(f, o, end, at);
    children.push(answer(f, o, end, name, i));
    // Moves on by the claimed data length, not by what was shown. For a pointer, an A record and 4
    // bytes of data that is 2 + 10 + 4 = 16.
    o += name.size + ANSWER_TAIL + be16(f, o + name.size + 8);
  }
  made.pointers = dnsPointers(f, at, end);
  if (made.pointers.length > 0) {
    // Has to run after all the fields are made. It meets the first name twice, through "qname" and
    // through "query", which sets the same tail again.
    keepTails(children, made.pointers);
  }
};

export const dnsFamily: Family = {
  udp: { 53: dns },
  short: { dns: "DNS" },
};
