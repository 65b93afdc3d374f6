/**
 * Pipes and devices under a name that the user chose. A call that waits for their other end holds one of
 * the few threads that a process has for files, maybe for ever.
 */

import { constants } from "node:fs";
import { type FileHandle, open } from "node:fs/promises";
import { setTimeout as sleep } from "node:timers/promises";
import { wording } from "../../core/shared/wording.ts";

const { O_CREAT, O_NONBLOCK, O_TRUNC, O_WRONLY } = constants;
const PIECE_BYTES = 64 * 1024;
const NOT_READY_MS = 5;

const codeOf = (failure: unknown) => (failure as NodeJS.ErrnoException).code;

async function whenReady<Answer>(call: () => Promise<Answer>): Promise<Answer> {
  for (;;) {
    try {
      return await call();
    } catch (failure) {
      if (codeOf(failure) !== "EAGAIN") throw failure;
    }
    await sleep(NOT_READY_MS);
  }
}

export async function writeToPipe(path: string, content: string | Uint8Array): Promise<void> {
  const pipe = await open(path, O_WRONLY | O_CREAT | O_TRUNC | O_NONBLOCK).catch((failure) => {
    if (codeOf(failure) !== "ENXIO") throw failure;
    throw new Error(wording("Nobody reads the pipe of that name"));
  });
  try {
    let rest = Buffer.from(content);
    while (rest.length > 0) {
      const { bytesWritten } = await whenReady(() => pipe.write(rest));
      rest = rest.subarray(bytesWritten);
    }
  } finally {
    await pipe.close();
  }
}

/** All that comes until its writers have closed it, or a little more than the most that is wanted. */
export async function readPipe(pipe: FileHandle, most: number): Promise<Buffer> {
  const pieces: Buffer[] = [];
  for (let length = 0; length <= most; ) {
    const { buffer, bytesRead } = await whenReady(() =>
      pipe.read({ buffer: Buffer.alloc(PIECE_BYTES) }),
    );
    if (bytesRead === 0) break;
    pieces.push(buffer.subarray(0, bytesRead));
    length += bytesRead;
  }
  return Buffer.concat(pieces);
}
