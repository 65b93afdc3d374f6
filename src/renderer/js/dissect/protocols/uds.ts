/*
 * Names a diagnostic message by its first byte and takes apart two services, reading a data
 * identifier and changing the session. The service number with the reply bit removed drives the
 * title, the fields and the choice of branch, so requests and replies share one table. Bytes from
 * the fourth on go into a data node.
 */
import { be16, hex, type Names, named, nameOf } from "../bytes.ts";
import { bits, type Dissector, data, field, layer, push } from "../nodes.ts";

// Unified Diagnostic Services: ISO 14229-1.
//
//  Message    service 1, 0x40 more in a reply | …
//  Read data  identifier 2 | …
//  Session    no reply 1 bit, type 7

const REPLY = 0x40;
const NEGATIVE = 0x7f;
const SESSION_CONTROL = 0x10;
const READ_DATA = 0x22;
/** Bytes after these are shown by their count. */
const TAKEN_APART = 3;

const UDS: Names = new Map([
  [SESSION_CONTROL, "Diagnostic Session Control"],
  [0x11, "ECU Reset"],
  [0x14, "Clear Diagnostic Information"],
  [0x19, "Read DTC Information"],
  [READ_DATA, "Read Data By Identifier"],
  [0x27, "Security Access"],
  [0x28, "Communication Control"],
  [0x2e, "Write Data By Identifier"],
  [0x31, "Routine Control"],
  [0x34, "Request Download"],
  [0x36, "Transfer Data"],
  [0x3e, "Tester Present"],
  [NEGATIVE, "Negative Response"],
]);

const UDS_DID: Names = new Map([
  [0xf186, "Active Diagnostic Session"],
  [0xf187, "Spare Part Number"],
  [0xf188, "ECU Software Number"],
  [0xf18c, "ECU Serial Number"],
  [0xf190, "VIN"],
  [0xf191, "ECU Hardware Number"],
]);

const UDS_SESSION: Names = new Map([
  [1, "Default Session"],
  [2, "Programming Session"],
  [3, "Extended Diagnostic Session"],
  [4, "Safety System Diagnostic Session"],
]);

const sessionText = (type: number) => named(UDS_SESSION, type);

/** Unified Diagnostic Services, of which at least one byte is there. */
export const uds: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  const id = f[at] as number;
  // A reply to service 0x22 comes as 0x62, and clearing 0x40 gives 0x22 again. The negative
  // response 0x7f has that bit set by itself and would turn into 0x3f, so it is kept whole.
  const service = id === NEGATIVE ? id : id & ~REPLY;
  const name = nameOf(UDS, service);
  const reply = id !== service ? " (reply)" : "";
  const title = `Unified Diagnostic Services, ${name ?? hex(id, 2)}${reply}`;
  const { children } = push(ctx, layer("uds", title, at, end - at));
  const shown = `${name ?? "unknown"} (${hex(id, 2)})`;
  children.push(
    bits(f, "reply", "Reply Flag", at, 1, 6, 1),
    field("sid", "Service Identifier", shown, at, 1),
  );
  // One service byte and a two-byte identifier must be there before be16 may read; f1 90 then
  // shows as VIN.
  if (service === READ_DATA && end - at >= 3) {
    children.push(field("did", "Data Identifier", named(UDS_DID, be16(f, at + 1), 4), at + 1, 2));
  } else if (service === SESSION_CONTROL && end - at >= 2) {
    children.push(
      bits(f, "spr", "Suppress reply", at + 1, 1, 7, 1),
      bits(f, "session", "Type", at + 1, 1, 0, 7, { show: sessionText }),
    );
  }
  if (at + TAKEN_APART < end) {
    children.push(data(f, at + TAKEN_APART, end));
  }
};
