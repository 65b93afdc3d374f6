/*
 * Reads a NetBIOS session header on TCP port 139 or 445 and, if a complete SMB2 header follows,
 * the SMB2 message in it. The nbss dissector turns down unknown message types, adds a layer for
 * its own header and passes the rest to smb2 or asData. There the flags choose between two header
 * layouts, and a negotiate request has its dialects listed as well.
 */
import { be32, hex, le16, type Names, nameOf } from "../bytes.ts";
import { type DissectionContext, type Dissector, data, field, layer, push } from "../nodes.ts";
import { asData, type Family } from "../sets.ts";
import { lnum } from "./fields.ts";
import { readSpec, type SpecRow } from "./rows.ts";

// NetBIOS sessions: RFC 1002. SMB 2 in them: [MS-SMB2], least significant byte first.
//
//  NBSS       type 1 | length 3 | SMB2 message …
//  SMB2       header 64 (HEAD to SESSION) | the command's own layout …
//  Negotiate  header 36 (NEGOTIATE) | dialects, 2 each …

const NBSS_HEADER = 4;
const SESSION_MESSAGE = 0;
const SESSION_REQUEST = 0x81;
const KEEP_ALIVE = 0x85;
const SMB2_HEADER = 64;
const SMB2_MAGIC = 0xfe534d42;
/**
 * The header takes 64 bytes and the fixed part of a negotiate request 36.
 */
const DIALECTS_AT = 100;
const MOST_DIALECTS = 8;
const NEGOTIATE_COMMAND = 0;
const RESPONSE = 1;
const LATER = 2;

const SMB2_CMD: Names = new Map([
  [NEGOTIATE_COMMAND, "Negotiate Protocol"],
  [1, "Session Setup"],
  [3, "Tree Connect"],
  [5, "Create"],
  [8, "Read"],
  [9, "Write"],
]);

const HEAD: readonly SpecRow[] = [
  ["proto", "ProtocolId", 4, "hex"],
  ["hlen", "Header Length", 2, "le"],
  ["credit", "Credit Charge", 2, "le"],
  ["status", "NT Status", 4, "lehex"],
  ["cmd", "Command", 2, "le", { map: SMB2_CMD }],
  ["credits", "Credits requested", 2, "le"],
  ["flags", "Flags", 4, "lehex"],
  ["chain", "Chain Offset", 4, "lehex"],
  ["mid", "Message ID", 8, "bytes"],
];
/**
 * As long as ASYNC, 8 bytes, so the session fields start at 40 in both layouts.
 */
const SYNC: readonly SpecRow[] = [
  ["pid", "Process Id", 4, "lehex"],
  ["tid", "Tree Id", 4, "lehex"],
];
/** Of an answer that is still to come, or comes later. */
const ASYNC: readonly SpecRow[] = [["aid", "Async Id", 8, "bytes"]];
const SESSION: readonly SpecRow[] = [
  ["sid", "Session Id", 8, "bytes"],
  ["sig", "Signature", 16, "bytes"],
];

const NEGOTIATE: readonly SpecRow[] = [
  ["ssize", "StructureSize", 2, "le"],
  ["dcount", "Dialect count", 2, "le"],
  ["secmode", "Security mode", 2, "lehex"],
  ["rsv", "Reserved", 2, "le"],
  ["caps", "Capabilities", 4, "lehex"],
  ["guid", "Client Guid", 16, "bytes"],
  ["nctx", "NegotiateContextOffset/Count", 8, "bytes"],
];

const dialectText = (dialect: number) => hex(dialect, 4);

function smb2(ctx: DissectionContext, at: number, end: number): void {
  const { f } = ctx;
  const command = le16(f, at + 12);
  // The flags are four bytes with the least significant first, so this byte holds both bits tested
  // here.
  const flags = f[at + 16] ?? 0;
  const answers = (flags & RESPONSE) !== 0;
  const way = answers ? "Response" : "Request";
  const kind = `${nameOf(SMB2_CMD, command) ?? command} ${way}`;
  const title = `SMB2 (Server Message Block Protocol version 2), ${kind}`;
  const made = push(ctx, layer("smb2", title, at, end - at));
  readSpec(f, made, at, end, [...HEAD, ...(flags & LATER ? ASYNC : SYNC), ...SESSION]);
  const from = at + DIALECTS_AT;
  // The answer is laid out differently from NEGOTIATE, so it stays as data behind the header.
  if (command === NEGOTIATE_COMMAND && answers) {
    made.children.push(data(f, at + SMB2_HEADER, end));
  } else if (command === NEGOTIATE_COMMAND && from <= end) {
    readSpec(f, made, at + SMB2_HEADER, end, NEGOTIATE);
    // The dialect count is the second field behind the header. A count above 8 is cut, and the
    // loop also stops where fewer than two bytes remain.
    const count = Math.min(le16(f, at + SMB2_HEADER + 2), MOST_DIALECTS);
    for (let i = 0, o = from; i < count && o + 2 <= end; i++, o += 2) {
      made.children.push(lnum(`d${i}`, "Dialect", f, o, 2, dialectText));
    }
  }
}

/**
 * Unlike a TPKT length, this one counts what follows the field.
 */
const NBSS_LENGTH: readonly SpecRow[] = [
  ["len", "Length", 3, "u", { len: (at, _f, n) => [at + 3, at + 3 + n] }],
];

const nbss: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  // A segment of fewer than four bytes still gets a layer, no longer than itself.
  const from = Math.min(at + NBSS_HEADER, end);
  const type = f[at] ?? 0;
  // Passes 0 and 0x81 to 0x85; a type of 0x80 or 0x86 is plain data.
  if (type !== SESSION_MESSAGE && (type < SESSION_REQUEST || type > KEEP_ALIVE)) {
    // A long message goes on in further segments.
    asData(ctx, at, end);
    return;
  }
  const kind = type === SESSION_MESSAGE ? "Session message (0x00)" : hex(type, 2);
  // Covers the session header alone, as the message behind it gets a layer of its own.
  const made = push(ctx, layer("nbss", "NetBIOS Session Service", at, from - at));
  made.children.push(field("type", "Message Type", kind, at, 1));
  readSpec(f, made, at + 1, from, NBSS_LENGTH);
  // With 64 bytes present, the reads of command and flags in smb2 stay in range.
  const known = end - from >= SMB2_HEADER && be32(f, from) === SMB2_MAGIC;
  (known ? smb2 : asData)(ctx, from, end);
};

export const smbFamily: Family = {
  tcp: { 139: nbss, 445: nbss },
  short: { nbss: "NBSS", smb2: "SMB2" },
};
