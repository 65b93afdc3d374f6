import type { Family } from "../sets.ts";
import { textProto } from "./textproto.ts";

// Hypertext Transfer Protocol, version 1.1: RFC 9112.

export const http = textProto(
  "http",
  "Hypertext Transfer Protocol",
  /^(GET|POST|PUT|DELETE|HEAD|OPTIONS|PATCH|CONNECT|TRACE) /,
  /^HTTP\//,
);

export const httpFamily: Family = {
  tcp: { 80: http, 8080: http },
  short: { http: "HTTP" },
};
