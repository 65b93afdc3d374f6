import {
  ascii,
  cat,
  counted,
  fill,
  HOST,
  hex,
  layout,
  le16,
  le32,
  overTcp,
  type Template,
} from "../../prim.ts";

const line = (text: string): Buffer => ascii(`${text}\r\n`);

const DIALECTS = [0x0202, 0x0210, 0x0300, 0x0302];

const negotiate = (): Buffer =>
  layout({
    protocol: hex("FE 53 4D 42"),
    headerLength: le16(64),
    creditCharge: le16(0),
    status: le32(0),
    command: le16(0),
    credits: le16(31),
    flags: le32(0),
    next: le32(0),
    message: Buffer.alloc(8),
    process: le32(0xfeff),
    tree: le32(0),
    session: Buffer.alloc(8),
    signature: Buffer.alloc(16),
    bodyLength: le16(36),
    dialectCount: le16(DIALECTS.length),
    signs: le16(1),
    reserved: le16(0),
    capabilities: le32(0x7f),
    client: fill(16, 0x5b2),
    contexts: Buffer.alloc(8),
    dialects: cat(...DIALECTS.map(le16)),
  });

export const MAIL_AND_FILES: readonly Template[] = [
  { id: "smtp", name: "SMTP greeting (EHLO)", build: () => overTcp(25, line(`EHLO ${HOST}`)) },
  { id: "pop", name: "POP3 user", build: () => overTcp(110, line("USER tester")) },
  { id: "imap", name: "IMAP select", build: () => overTcp(143, line("a001 SELECT INBOX")) },
  { id: "ftp", name: "FTP user", build: () => overTcp(21, line("USER anonymous")) },
  {
    id: "smb2",
    name: "SMB2 negotiate request",
    build: () => overTcp(445, cat([0], counted(3, negotiate()))),
  },
];
