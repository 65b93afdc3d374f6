/**
 * One instance for each user. The first one listens at an address that belongs to the user's data folder;
 * a later one hands its command line over there.
 */

import { createHash } from "node:crypto";
import { mkdirSync, rmdirSync, rmSync, statSync } from "node:fs";
import { connect, createServer, type Server, type Socket } from "node:net";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { privateFolder } from "../core/basics/tempfiles.ts";
import type { Launch } from "./shell.ts";

/**
 * The first instance answers a later start with this word. A message for the user who made that
 * start may follow it, and is printed there.
 */
const ACCEPTED = "accepted";
/** A later start waits this long for an instance that is there and does not answer. */
const PATIENCE_MS = 900;
const STARTING_MS = 30;
const LONGEST_TURN_MS = 5000;

/**
 * Whether this is the first instance. Otherwise another one has taken the launch over, or is there and
 * does not answer. The folder must exist and be open to this user alone.
 */
export async function claimInstance(
  folder: string,
  launch: Launch,
  onLaunch: (launch: Launch) => string,
): Promise<boolean> {
  const address = addressIn(folder);
  for (;;) {
    const server = await listen(address);
    if (server) {
      serve(server, onLaunch);
      return true;
    }
    let answer = await handOver(address, launch);
    if (answer === "nobody") answer = await removeStale(address, launch);
    if (answer === "taken") return false;
  }
}

/**
 * In bytes, some less than the system takes. It cuts a longer address, and the socket that a killed
 * instance left behind would then never be found under its name.
 */
const LONGEST_ADDRESS = 95;

function addressIn(folder: string): string {
  const name = createHash("sha256").update(folder).digest("hex").slice(0, 32);
  if (process.platform === "win32") return `\\\\.\\pipe\\${name}`;
  const address = join(folder, "instance.sock");
  return Buffer.byteLength(address) <= LONGEST_ADDRESS ? address : join(privateFolder(), name);
}

function listen(address: string): Promise<Server | null> {
  return new Promise((resolve, reject) => {
    const server = createServer({ allowHalfOpen: true });
    server.once("error", (error: NodeJS.ErrnoException) => {
      if (error.code === "EADDRINUSE") resolve(null);
      else reject(error);
    });
    server.listen(address, () => resolve(server));
  });
}

function serve(server: Server, onLaunch: (launch: Launch) => string): void {
  server.on("connection", async (socket) => {
    try {
      socket.end(ACCEPTED + onLaunch(JSON.parse(await textOf(socket)) as Launch));
    } catch {
      socket.destroy();
    }
  });
  server.unref();
  process.once("exit", () => server.close());
}

type HandOver = "taken" | "nobody" | "ended";

/**
 * Sends the launch to the instance that listens. If that one ends before it answers, it has not
 * taken the launch, and its place is free.
 */
function handOver(address: string, launch: Launch): Promise<HandOver> {
  return new Promise((resolve) => {
    const socket = connect({ path: address, allowHalfOpen: true });
    const patience = setTimeout(() => {
      console.error("The program runs already, but has not answered.");
      resolve("taken");
    }, PATIENCE_MS);
    const answer = (value: HandOver) => {
      clearTimeout(patience);
      resolve(value);
    };
    socket.on("error", ({ code }: NodeJS.ErrnoException) => {
      answer(code === "ENOENT" ? "ended" : "nobody");
    });
    socket.on("connect", () => {
      socket.end(JSON.stringify(launch));
      textOf(socket).then(
        (text) => {
          if (text.length > ACCEPTED.length) console.error(text.slice(ACCEPTED.length));
          answer(text.startsWith(ACCEPTED) ? "taken" : "ended");
        },
        () => answer("ended"),
      );
    });
  });
}

/**
 * A killed instance leaves its socket behind. Several launches may find it at the same time, and one
 * of them may have put its own in place already, so only one at a time judges and removes.
 */
async function removeStale(address: string, launch: Launch): Promise<HandOver> {
  const turn = `${address}.turn`;
  if (!takeTurn(turn)) {
    await sleep(STARTING_MS);
    return "nobody";
  }
  try {
    // An instance that just starts has its socket in place a moment before it listens.
    await sleep(STARTING_MS);
    const answer = await handOver(address, launch);
    if (answer === "nobody") rmSync(address, { force: true });
    return answer;
  } finally {
    rmdirSync(turn);
  }
}

/**
 * Takes the turn by making its folder; false while another start has it. A folder that is too old belongs
 * to a start that died, and is replaced.
 */
function takeTurn(turn: string): boolean {
  try {
    const since = statSync(turn, { throwIfNoEntry: false })?.mtimeMs;
    if (since !== undefined && Date.now() - since > LONGEST_TURN_MS) rmdirSync(turn);
    mkdirSync(turn);
    return true;
  } catch {
    return false;
  }
}

/** Reads all that the other side sends. This side can still answer after that. */
function textOf(socket: Socket): Promise<string> {
  return new Promise((resolve, reject) => {
    let text = "";
    socket.setEncoding("utf8");
    socket.on("data", (piece) => {
      text += piece;
    });
    socket.on("end", () => resolve(text));
    socket.on("close", () => reject(new Error("closed early")));
  });
}
