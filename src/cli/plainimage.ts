import { resolve } from "node:path";
import { isSealed, materialise, release } from "../main/fwseal.ts";
import { die } from "./args.ts";

/**
 * Hands the work a firmware image that the device library can read. Of a sealed one that is an open
 * copy, which is gone when the work is done.
 */
export async function withPlainImage<Result>(
  image: string,
  work: (path: string) => Result | Promise<Result>,
): Promise<Result> {
  const path = resolve(image);
  if (!isSealed(path)) return work(path);
  const plain = opened(path) ?? die(`${image}: not a firmware image this Manager can open`);
  try {
    return await work(plain);
  } finally {
    release(plain);
  }
}

function opened(path: string): string | null {
  try {
    return materialise(path);
  } catch {
    return null;
  }
}
