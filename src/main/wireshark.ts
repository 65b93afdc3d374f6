/**
 * Works beside Wireshark: finds it, puts the maker's pieces where it looks for them, and starts it
 * on captures.
 */

export { wiresharkBranch, wiresharkFound } from "./wireshark/find.ts";
export { firstPacketTime } from "./wireshark/firstpacket.ts";
export { extcapDir, personalDir, pluginsDir } from "./wireshark/folders.ts";
export { mergeAndOpen, mergecap, openEvents } from "./wireshark/merge.ts";
export { launch, liveFilter, openFile, openLive } from "./wireshark/open.ts";
export { install, type Status, status, uninstall } from "./wireshark/pieces.ts";
export { setUseProfile } from "./wireshark/profile.ts";
export { captureFiles, newestCapture } from "./wireshark/spans.ts";
export { endWithWholeBlock } from "./wireshark/wholeblocks.ts";
