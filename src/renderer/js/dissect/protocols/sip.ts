import type { Family } from "../sets.ts";
import { textProto } from "./textproto.ts";

// Session Initiation Protocol: RFC 3261.

const sip = textProto("sip", "Session Initiation Protocol", /^[A-Z]+ sips?:/, /^SIP\//);

export const sipFamily: Family = {
  udp: { 5060: sip },
  tcp: { 5060: sip },
  short: { sip: "SIP" },
};
