/*
 * Sets up the shared text dissector for SIP with patterns for requests, responses and the
 * Content-Length header, also in its short form.
 */
import type { Family } from "../sets.ts";
import { textProto } from "./textproto.ts";

// Session Initiation Protocol: RFC 3261.

const sip = textProto({
  key: "sip",
  name: "Session Initiation Protocol",
  request: /^[A-Z]+ sips?:/,
  response: /^SIP\//,
  counter: /^((?:Content-Length|l)[ \t]*:[ \t]*)(\d{1,9})[ \t]*$/i,
});

export const sipFamily: Family = {
  udp: { 5060: sip },
  tcp: { 5060: sip },
  short: { sip: "SIP" },
};
