import {
  appData,
  ascii,
  cat,
  clientHello,
  conversation,
  crlf,
  HOST,
  httpAnswer,
  overTcp,
  serverHello,
  type Template,
} from "../../prim.ts";

const HTTP = 80;
const HTTPS = 443;

const REPORT = '{"port":"A","link":true,"speed":10000}';

const post = (): Buffer =>
  ascii(
    crlf(
      "POST /api/report HTTP/1.1",
      `Host: ${HOST}`,
      "Content-Type: application/json",
      `Content-Length: ${REPORT.length}`,
      "",
    ) + REPORT,
  );

const PAGE = "<!doctype html><title>Prepared frames</title><p>One page, one segment.</p>\n";

const fromServer = (port: number, clientPort: number, payload: Buffer): Buffer =>
  conversation(clientPort, port).seg(false, "PA", payload);

export const WEB: readonly Template[] = [
  { id: "http-post", name: "HTTP POST with JSON", build: () => overTcp(HTTP, post(), 49170) },
  {
    id: "http-answer",
    name: "HTTP answer with a page",
    build: () =>
      fromServer(HTTP, 49171, cat(httpAnswer("text/html", PAGE.length, "close"), ascii(PAGE))),
  },
  { id: "tls", name: "TLS client hello", build: () => overTcp(HTTPS, clientHello()) },
  {
    id: "tls-server",
    name: "TLS server hello",
    build: () => fromServer(HTTPS, 49172, serverHello()),
  },
  {
    id: "tls-data",
    name: "TLS application data",
    build: () => overTcp(HTTPS, appData(256, 0xa99), 49173),
  },
];
