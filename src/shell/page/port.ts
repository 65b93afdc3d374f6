/**
 * The page's end of its line to the shell. The browser gives the page one function that sends text;
 * it is taken out of the page's sight here, before any other script runs.
 */

import { BYTES, ORIGIN, type PortCall, type PortMessage } from "./messages.ts";

export interface Port {
  /** The answer to a call, or its failure. */
  call(method: string, payload?: unknown): Promise<unknown>;
  onPush(listener: (name: string, payload: unknown) => void): void;
}

interface Waiting {
  resolve(answer: unknown): void;
  reject(failure: Error): void;
}

/** Null in a page that is not the application's. */
export function openPort(name: string): Port | null {
  const world = globalThis as unknown as Record<string, unknown>;
  const send = world[name] as (text: string) => void;
  delete world[name];
  if (location.origin !== ORIGIN) return null;

  const waiting = new Map<number, Waiting>();
  let listener: (name: string, payload: unknown) => void = () => {};
  let calls = 0;

  let pieces: string[] = [];

  // The shell picks the function up at once, and its name is free again.
  world[name] = (piece: string, isLast: boolean) => {
    pieces.push(piece);
    if (!isLast) return;
    const text = pieces.join("");
    pieces = [];
    const message = JSON.parse(text, revive) as PortMessage;
    if ("push" in message) {
      listener(message.push, message.payload);
      return;
    }
    const call = waiting.get(message.call);
    waiting.delete(message.call);
    if ("failure" in message) call?.reject(new Error(message.failure));
    else call?.resolve(message.answer);
  };
  send("");

  return {
    call(method, payload) {
      calls += 1;
      const call: PortCall = { call: calls, method, payload };
      return new Promise((resolve, reject) => {
        waiting.set(call.call, { resolve, reject });
        send(JSON.stringify(call));
      });
    },
    onPush(next) {
      listener = next;
    },
  };
}

function revive(_key: string, value: unknown): unknown {
  if (typeof value !== "object" || value === null || !(BYTES in value)) return value;
  const text = value[BYTES];
  if (typeof text !== "string") return value;
  return Uint8Array.from(atob(text), (letter) => letter.charCodeAt(0));
}
