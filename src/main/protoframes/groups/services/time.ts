import { ntpFrame, type Template } from "../../prim.ts";

const QUESTION = 3;
const ANSWER = 4;

export const TIME: readonly Template[] = [
  { id: "ntp", name: "NTP client", build: () => ntpFrame(QUESTION, true) },
  { id: "ntp-server", name: "NTP server", build: () => ntpFrame(ANSWER, false) },
];
