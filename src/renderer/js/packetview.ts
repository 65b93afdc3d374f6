export type { FrameTemplate } from "./packetview/applications.ts";
export type { EditedFrame, EditKind } from "./packetview/editing.ts";
export type { ViewedFrame } from "./packetview/frames.ts";
export { createPacketView } from "./packetview/view.ts";
