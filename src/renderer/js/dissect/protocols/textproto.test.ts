import { describe, expect, it } from "vitest";
import { dissect, headingOf } from "../../dissect.ts";
import { join, tcp, udp } from "../testing/frames.ts";
import { keysOf } from "../testing/look.ts";

const http = (text: string) => dissect(tcp(80, join(text))).at(-1);

describe("messages of text lines", () => {
  it("show their lines and their body", () => {
    const message = http("GET /a HTTP/1.1\r\nA: 1\r\nB: 2\r\n\r\nhello");
    expect(message && headingOf(message)).toBe("Hypertext Transfer Protocol, GET /a HTTP/1.1");
    expect(keysOf(message?.children ?? [])).toBe("line h1 h2 eoh body");
  });

  it.each([
    ["the middle of a body", "4 more bytes\r\n", "Continuation"],
    ["a header cut in its first line", "GET /a", "Body"],
    ["a body of bytes", "GET /a HTTP/1.1\r\n\r\n\u0001", "Body"],
  ])("%s", (_what, text, name) => {
    expect(http(text)?.children.at(-1)?.name).toBe(name);
  });

  it("leave the lines after the sixtieth to the body", () => {
    const lines = http(`GET / HTTP/1.1\r\n${"A: 1\r\n".repeat(70)}\r\n`)?.children ?? [];
    expect(lines.at(-2)?.key).toBe("h59");
    expect(lines.at(-1)).toMatchObject({ key: "body", len: 11 * 6 + 2 });
  });

  it("know a request by any method", () => {
    const message = dissect(udp(5060, join("REGISTER sips:example.com SIP/2.0\r\n\r\n"))).at(-1);
    expect(message?.children[0]?.name).toBe("Request line");
  });
});
