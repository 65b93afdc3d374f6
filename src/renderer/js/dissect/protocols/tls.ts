import { be16, be24, hex, type Names, named, nameOf } from "../bytes.ts";
import { type Dissector, data, type FrameNode, field, layer, lenOf, push } from "../nodes.ts";
import { asData, type Family } from "../sets.ts";
import { bytesField, tfield } from "./fields.ts";

// Transport Layer Security: RFC 5246, its version 1.3 RFC 8446.
//
//  Record        type 1 | version 2 | length 2 | …
//  Handshake     type 1 | length 3 | …
//  Client Hello  version 2 | random 32 | length 1 | session ID … | length 2 | cipher suites … |
//                length 1 | compression methods … | length 2 | extensions …
//  Server Hello  version 2 | random 32 | length 1 | session ID … | cipher suite 2 | compression 1 |
//                length 2 | extensions …
//  Extension     type 2 | length 2 | data …

const RECORD = 5;
const MESSAGE = 4;
/** The shortest hello, with its header: one without session ID, extensions and a choice. */
const HELLO = 42;
/** The first byte of every version from SSL 3.0 to TLS 1.3. */
const MAJOR = 3;
const MOST_RECORDS = 8;
const MOST_SUITES = 32;
const MOST_EXTENSIONS = 32;
const HANDSHAKE = 22;
const APPLICATION = 23;
const CLIENT_HELLO = 1;
const SERVER_HELLO = 2;
const SERVER_NAME = 0;

const TLS_TYPE: Names = new Map([
  [20, "Change cipher spec"],
  [21, "Alert"],
  [HANDSHAKE, "Handshake"],
  [APPLICATION, "Application data"],
  [24, "Heartbeat"],
]);

const HS_TYPE: Names = new Map([
  [CLIENT_HELLO, "Client Hello"],
  [SERVER_HELLO, "Server Hello"],
  [4, "New Session Ticket"],
  [8, "Encrypted Extensions"],
  [11, "Certificate"],
  [12, "Server Key Exchange"],
  [13, "Certificate Request"],
  [14, "Server Hello Done"],
  [15, "Certificate Verify"],
  [16, "Client Key Exchange"],
  [20, "Finished"],
]);

const VERS: Names = new Map([
  [0x0300, "SSL 3.0"],
  [0x0301, "TLS 1.0"],
  [0x0302, "TLS 1.1"],
  [0x0303, "TLS 1.2"],
  [0x0304, "TLS 1.3"],
]);

const EXT: Names = new Map([
  [SERVER_NAME, "server_name"],
  [10, "supported_groups"],
  [11, "ec_point_formats"],
  [13, "signature_algorithms"],
  [16, "application_layer_protocol_negotiation"],
  [23, "extended_master_secret"],
  [35, "session_ticket"],
  [43, "supported_versions"],
  [45, "psk_key_exchange_modes"],
  [51, "key_share"],
]);

function version(f: Uint8Array, at: number): FrameNode {
  const number = be16(f, at);
  return field("ver", "Version", `${nameOf(VERS, number) ?? ""} (${hex(number, 4)})`, at, 2);
}

/** The fields of a server name's data, which must have room for one name's header. */
function serverName(f: Uint8Array, at: number, end: number): FrameNode[] {
  const list = be16(f, at);
  const type = f[at + 2];
  const length = be16(f, at + 3);
  const from = at + 5;
  return [
    lenOf(field("listlen", "Server Name list length", list, at, 2), "be16", at + 2, at + 2 + list),
    field("nametype", "Server Name Type", type === 0 ? "host_name (0)" : type, at + 2, 1),
    lenOf(field("namelen", "Server Name length", length, at + 3, 2), "be16", from, from + length),
    tfield("sni", "Server Name", f, from, Math.min(from + length, end)),
  ];
}

function extension(f: Uint8Array, at: number, end: number, index: number): FrameNode {
  const type = be16(f, at);
  const length = be16(f, at + 2);
  const from = at + 4;
  const to = Math.min(from + length, end);
  const title = `Extension: ${nameOf(EXT, type) ?? "unknown"}`;
  const made = field(`ext${index}`, title, `type ${type}, ${length} bytes`, at, to - at);
  made.children.push(
    field("type", "Type", named(EXT, type), at, 2),
    lenOf(field("len", "Length", length, at + 2, 2), "be16", from, from + length),
  );
  if (type === SERVER_NAME && to - from >= 5) {
    const names = serverName(f, from, to);
    made.children.push(...names);
    made.value = `server_name: ${names.at(-1)?.value}`;
  } else if (from < to) {
    made.children.push(bytesField("data", "Data", f, from, to));
  }
  return made;
}

function extensions(f: Uint8Array, at: number, end: number): FrameNode[] {
  if (end - at < 2) {
    return [];
  }
  const length = be16(f, at);
  const from = at + 2;
  const stop = Math.min(from + length, end);
  const fields = [
    lenOf(field("extlen", "Extensions length", length, at, 2), "be16", from, from + length),
  ];
  let o = from;
  for (let i = 0; i < MOST_EXTENSIONS && o + 4 <= stop; i++) {
    fields.push(extension(f, o, stop, i));
    o += 4 + be16(f, o + 2);
  }
  return fields;
}

/** What a client offers: cipher suites and compression methods, each list behind its length. */
function offers(f: Uint8Array, at: number, end: number): { fields: FrameNode[]; next: number } {
  const length = be16(f, at);
  const from = Math.min(at + 2, end);
  const to = Math.min(from + length, end);
  const suites = field("cs", "Cipher suites", `${length / 2} suites`, from, to - from);
  for (let i = 0; i < MOST_SUITES && from + 2 * i + 2 <= to; i++) {
    const o = from + 2 * i;
    suites.children.push(field(`c${i}`, "Cipher suite", hex(be16(f, o), 4), o, 2));
  }
  const counted = field("cslen", "Cipher suites length", length, at, 2);
  const fields = [lenOf(counted, "be16", from, from + length), suites];
  const methodsAt = to + 1;
  if (methodsAt > end) {
    return { fields, next: end };
  }
  const count = f[to] as number;
  const next = Math.min(methodsAt + count, end);
  fields.push(
    lenOf(
      field("cmlen", "Compression methods length", count, to, 1),
      "u8",
      methodsAt,
      methodsAt + count,
    ),
    bytesField("cm", "Compression methods", f, methodsAt, next),
  );
  return { fields, next };
}

function hello(f: Uint8Array, at: number, end: number, client: boolean): FrameNode[] {
  const sidLength = f[at + 34] as number;
  const sid = at + 35;
  const sidEnd = Math.min(sid + sidLength, end);
  const fields = [
    version(f, at),
    bytesField("random", "Random", f, at + 2, at + 34),
    lenOf(field("sidlen", "Session ID length", sidLength, at + 34, 1), "u8", sid, sid + sidLength),
    bytesField("sid", "Session ID", f, sid, sidEnd),
  ];
  if (client) {
    const offered = offers(f, sidEnd, end);
    return [...fields, ...offered.fields, ...extensions(f, offered.next, end)];
  }
  return [
    ...fields,
    field("cs", "Cipher suite", hex(be16(f, sidEnd), 4), sidEnd, 2),
    field("cm", "Compression method", f[sidEnd + 2], sidEnd + 2, 1),
    ...extensions(f, sidEnd + 3, end),
  ];
}

/** Whether a record of `length` bytes at `at` is a message to read: the last ones are encrypted. */
function isReadable(f: Uint8Array, at: number, length: number): boolean {
  const size = MESSAGE + be24(f, at + 1);
  return nameOf(HS_TYPE, f[at] as number) === undefined ? size === length : size <= length;
}

function handshake(f: Uint8Array, at: number, end: number): FrameNode {
  const type = f[at] as number;
  const length = be24(f, at + 1);
  const from = at + MESSAGE;
  const stop = Math.min(from + length, end);
  const name = nameOf(HS_TYPE, type) ?? `type ${type}`;
  const made = field("hs", "Handshake Protocol", name, at, stop - at);
  made.children.push(
    field("hstype", "Handshake type", named(HS_TYPE, type), at, 1),
    lenOf(field("hslen", "Length", length, at + 1, 3), "be24", from, from + length),
  );
  if ((type === CLIENT_HELLO || type === SERVER_HELLO) && stop - at >= HELLO) {
    made.children.push(...hello(f.subarray(0, stop), from, stop, type === CLIENT_HELLO));
  } else if (from < stop) {
    made.children.push(data(f, from, stop));
  }
  return made;
}

export const tls: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  let o = at;
  for (let i = 0; i < MOST_RECORDS && end - o >= RECORD; i++) {
    const type = f[o] as number;
    const name = nameOf(TLS_TYPE, type);
    // A segment that starts inside a record may show one of these types, but rarely a version too.
    if (name === undefined || f[o + 1] !== MAJOR) {
      break;
    }
    const length = be16(f, o + 3);
    const from = o + RECORD;
    const stop = Math.min(from + length, end);
    const title = (kind: string) => `Transport Layer Security (${kind})`;
    const record = push(ctx, layer("tls", title(name), o, stop - o, ["type"]));
    record.children.push(
      field("type", "Content type", `${name} (${type})`, o, 1),
      version(f, o + 1),
      lenOf(field("len", "Length", length, o + 3, 2), "be16", from, from + length),
    );
    if (type === HANDSHAKE && stop - from >= MESSAGE && isReadable(f, from, length)) {
      const message = f[from] as number;
      record.name = title(`Handshake: ${nameOf(HS_TYPE, message) ?? message}`);
      record.children.push(handshake(f, from, stop));
    } else if (from < stop) {
      const kind = type === APPLICATION ? "Encrypted application data" : "Data";
      record.children.push(data(f, from, stop, kind));
    }
    o = from + length;
  }
  asData(ctx, o, end);
};

export const tlsFamily: Family = {
  tcp: { 443: tls },
  short: { tls: "TLS" },
};
