import { pause } from "../pause.ts";

/** A window that is minimised or out of sight draws nothing. */
const UNSEEN_MS = 1000;

/** Completes when what was drawn so far can be seen, or nobody looks. */
export async function nextPicture(): Promise<void> {
  await Promise.race([new Promise(requestAnimationFrame), pause(UNSEEN_MS)]);
  await pause(0);
}
