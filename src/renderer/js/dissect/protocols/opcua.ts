import { le32, txt } from "../bytes.ts";
import { type Dissector, data, type FrameNode, field, layer, lenOf, push } from "../nodes.ts";
import { asData, type Family } from "../sets.ts";
import { lnum, tfield } from "./fields.ts";
import { readSpec, type SpecRow } from "./rows.ts";

// OPC UA over TCP: IEC 62541-6. Least significant byte first.
//
//  Message       type 3 | chunk 1 | size 4, all of it | …
//  Hello         version 4 | receive buffer 4 | send buffer 4 | most bytes 4 |
//                most chunks 4 | URL …
//  Open channel  channel 4 | policy … | certificate … | thumbprint … | sequence 4 | request 4 | …
//  String        length 4, all ones if there is none | text or bytes …

const HEADER = 8;
const URL_AT = 28;
const NONE = 0xffffffff;

const MESSAGE = new Map([
  ["HEL", "Hello message"],
  ["ACK", "Acknowledge message"],
  ["OPN", "OpenSecureChannel message"],
  ["MSG", "Message"],
  ["CLO", "CloseSecureChannel message"],
  ["ERR", "Error message"],
]);

const SIZE: readonly SpecRow[] = [
  ["size", "Message Size", 4, "le", { len: (at, _f, n) => [at - 4, at - 4 + n] }],
];

const HELLO: readonly SpecRow[] = [
  ["ver", "ProtocolVersion", 4, "le"],
  ["rbuf", "ReceiveBufferSize", 4, "le"],
  ["sbuf", "SendBufferSize", 4, "le"],
  ["maxmsg", "MaxMessageSize", 4, "le"],
  ["maxchunk", "MaxChunkCount", 4, "le"],
];

const CHANNEL: readonly SpecRow[] = [["chan", "SecureChannelId", 4, "le"]];

const SEQUENCE: readonly SpecRow[] = [
  ["seq", "SequenceNumber", 4, "le"],
  ["req", "RequestId", 4, "le"],
];

const bytesText = (n: number) => (n === NONE ? "[OpcUa Null ByteString]" : `${n} bytes`);

/** Where the item after a string or byte string at `at` stands. */
function after(f: Uint8Array, at: number): number {
  const length = le32(f, at);
  return at + 4 + (length === NONE ? 0 : length);
}

/** A string at `at`, whose length is there; answers where the next item stands. */
function string(
  f: Uint8Array,
  parent: FrameNode,
  key: string,
  name: string,
  at: number,
  end: number,
): number {
  const next = after(f, at);
  if (le32(f, at) === NONE) {
    parent.children.push(field(key, name, "[OpcUa Null String]", at, 4));
  } else {
    parent.children.push(
      lenOf(lnum(`${key}len`, `${name} length`, f, at, 4), "le32", at + 4, next),
      tfield(key, name, f, at + 4, Math.min(next, end)),
    );
  }
  return next;
}

/** The security header. A certificate is often longer than a segment: what follows is not there. */
function openChannel(f: Uint8Array, parent: FrameNode, at: number, end: number): number {
  let o = readSpec(f, parent, at, end, CHANNEL);
  if (o + 4 <= end) {
    o = string(f, parent, "policy", "SecurityPolicyUri", o, end);
  }
  if (o + 4 <= end) {
    parent.children.push(lnum("cert", "SenderCertificate", f, o, 4, bytesText));
    o = after(f, o);
  }
  if (o + 4 <= end) {
    parent.children.push(lnum("thumb", "ReceiverCertificateThumbprint", f, o, 4, bytesText));
    o = after(f, o);
  }
  return o + 8 <= end ? readSpec(f, parent, o, end, SEQUENCE) : o;
}

const opcua: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  const type = txt(f, at, at + 3);
  // A long message goes on in further segments.
  if (end - at < HEADER || !/^[A-Z]{3}$/.test(type)) {
    asData(ctx, at, end);
    return;
  }
  const stop = Math.max(at + HEADER, Math.min(at + le32(f, at + 4), end));
  const title = `OpcUa Binary Protocol, ${MESSAGE.get(type) ?? type}`;
  const made = push(ctx, layer("opcua", title, at, stop - at));
  made.children.push(
    tfield("type", "MessageType", f, at, at + 3, true),
    tfield("chunk", "Chunk Type", f, at + 3, at + 4, true),
  );
  let o = readSpec(f, made, at + 4, stop, SIZE);
  if (type === "HEL" && stop - at >= URL_AT + 4) {
    readSpec(f, made, o, stop, HELLO);
    o = string(f, made, "url", "EndpointUrl", at + URL_AT, stop);
  } else if (type === "OPN" && stop - at >= HEADER + 4) {
    o = openChannel(f, made, o, stop);
  }
  if (o < stop) {
    made.children.push(data(f, o, stop, "Message body"));
  }
};

export const opcuaFamily: Family = {
  tcp: { 4840: opcua },
  short: { opcua: "OPC UA" },
};
