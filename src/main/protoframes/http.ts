import { ascii, crlf } from "./bytes.ts";
import { HOST } from "./plan.ts";

export const httpGet = (path: string, ...more: readonly string[]): Buffer =>
  ascii(
    crlf(
      `GET ${path} HTTP/1.1`,
      `Host: ${HOST}`,
      "User-Agent: Kelvane-generator/1.0",
      "Accept: */*",
      ...more,
      "",
    ),
  );

export const HTTP_GET = httpGet("/");

export const httpAnswer = (type: string, length: number, connection: string): Buffer =>
  ascii(
    crlf(
      "HTTP/1.1 200 OK",
      "Server: ostevar-test",
      `Content-Type: ${type}`,
      `Content-Length: ${length}`,
      `Connection: ${connection}`,
      "",
    ),
  );
