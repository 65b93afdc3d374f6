/**
 * The page's end of its line to the shell. The browser gives the page one function that sends text;
 * it is taken out of the page's sight here, before any other script runs.
 */

import { mayHoldBytes, readBytes } from "../../core/shared/bytesrecord.ts";
import {
  type MoreRows,
  ORIGIN,
  type PortAnswer,
  type PortCall,
  type PortMessage,
} from "./messages.ts";

export interface Port {
  /** The answer to a call, or its failure. */
  call(method: string, payload?: unknown): Promise<unknown>;
  onPush(listener: (name: string, payload: unknown) => void): void;
}

interface Waiting {
  resolve(answer: unknown): void;
  reject(failure: unknown): void;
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

  // The shell picks the function up at once, and its name is free again.
  world[name] = async (text: string) => {
    const message = JSON.parse(text) as PortMessage;
    if ("push" in message) {
      listener(message.push, withBytes(message.payload, text));
      return;
    }
    const call = waiting.get(message.call);
    waiting.delete(message.call);
    try {
      if ("failure" in message) call?.reject(new Error(message.failure));
      else call?.resolve(await wholeAnswer(message, text));
    } catch (error) {
      console.error("[answer not read]", error);
      call?.reject(error);
    }
  };
  send("");

  return {
    async call(method, payload) {
      calls += 1;
      const call: PortCall = { call: calls, method, payload };
      let text: string;
      try {
        text = JSON.stringify(call);
      } catch (error) {
        console.error(`[${method} not asked]`, error);
        throw error;
      }
      return new Promise((resolve, reject) => {
        waiting.set(call.call, { resolve, reject });
        send(text);
      });
    },
    onPush(next) {
      listener = next;
    },
  };
}

async function wholeAnswer({ answer, rest }: PortAnswer, text: string): Promise<unknown> {
  const whole = withBytes(answer, text);
  if (rest) {
    const list = rest.field === undefined ? whole : (whole as Record<string, unknown>)[rest.field];
    await fetchRows(list as unknown[], rest.address);
  }
  return whole;
}

async function fetchRows(list: unknown[], address: string): Promise<void> {
  let coming = fetch(address);
  for (;;) {
    const response = await coming;
    // The next rows are on their way while these are read.
    coming = fetch(address);
    const text = await response.text();
    const rows = withBytes(JSON.parse(text), text) as MoreRows;
    if ("failure" in rows) throw new Error(rows.failure);
    if (rows.length === 0) return;
    for (const row of rows) list.push(row);
  }
}

/** Few answers hold any: the others are not gone through. */
const withBytes = (value: unknown, text: string): unknown =>
  mayHoldBytes(text) ? readBytes(value, bytesOf) : value;

function bytesOf(text: string): Uint8Array {
  const letters = atob(text);
  const bytes = new Uint8Array(letters.length);
  for (let at = 0; at < letters.length; at += 1) bytes[at] = letters.charCodeAt(at);
  return bytes;
}
