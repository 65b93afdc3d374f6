/*
 * Sets up the shared text protocol reader for HTTP, with patterns for the request line, the
 * response line and the header that counts the body.
 */
import type { Family } from "../sets.ts";
import { textProto } from "./textproto.ts";

// Hypertext Transfer Protocol, version 1.1: RFC 9112.

export const http = textProto({
  key: "http",
  name: "Hypertext Transfer Protocol",
  request: /^(GET|POST|PUT|DELETE|HEAD|OPTIONS|PATCH|CONNECT|TRACE) /,
  response: /^HTTP\//,
  counter: /^(Content-Length[ \t]*:[ \t]*)(\d{1,9})[ \t]*$/i,
});

export const httpFamily: Family = {
  tcp: { 80: http, 8080: http },
  short: { http: "HTTP" },
};
