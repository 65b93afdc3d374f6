import type { TemplateGroups } from "../prim.ts";
import { DTLS } from "./application/dtls.ts";
import { MAIL_AND_FILES } from "./application/mail.ts";
import { MESSAGING } from "./application/messaging.ts";
import { QUIC } from "./application/quic.ts";
import { REMOTE_ACCESS } from "./application/remote.ts";
import { VOICE } from "./application/voice.ts";
import { WEB } from "./application/web.ts";

export const APPLICATION: TemplateGroups = {
  "Application › Web & encryption": [...WEB, ...QUIC, ...DTLS],
  "Application › Mail & files": MAIL_AND_FILES,
  "Application › Remote access": REMOTE_ACCESS,
  "Application › Voice & video": VOICE,
  "Application › Messaging & IoT": MESSAGING,
};
