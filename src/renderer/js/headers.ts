export type { HeaderKind } from "./headers/bytes.ts";
export { headerChoices } from "./headers/choices.ts";
export { addHeader, insertHeader } from "./headers/insert.ts";
export { removeHeader, removeTcpOption } from "./headers/remove.ts";
export { reframe, stripTunnel } from "./headers/tunnel.ts";
