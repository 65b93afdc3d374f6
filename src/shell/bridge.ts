/** The shell's end of a page's line: answers its calls and pushes to it, across page loads. */

import type { CDPSession } from "puppeteer-core";
import { messageOf } from "../core/shared/failure.ts";
import { BYTES, ORIGIN, type PortCall, type PortMessage } from "./page/messages.ts";

export interface Bridge {
  /** Reaches the page that is loaded, if any. */
  push(name: string, payload: unknown): void;
}

export interface BridgeOptions {
  /** The function's name in the page, until the page's end has taken it. */
  readonly name: string;
  /** Runs in every page before the page's own scripts. */
  readonly script: string;
  /** A world of the script's own, out of reach of the page's scripts; the page's world without it. */
  readonly world?: string;
  answer(method: string, payload: unknown): unknown;
}

/** The browser ends when it is sent 100 MB at once, and a large capture file is more. */
const LONGEST_PIECE = 1024 * 1024;

export async function openBridge(session: CDPSession, options: BridgeOptions): Promise<Bridge> {
  const { name, script, world, answer } = options;
  /** The worlds that may call, with the function that speaks to each once it is picked up. */
  const worlds = new Map<number, Promise<string | undefined> | null>();
  let current: Promise<string | undefined> | null = null;

  session.on("Runtime.executionContextCreated", ({ context }) => {
    const isOurs = context.origin === ORIGIN && (world === undefined || context.name === world);
    if (isOurs) worlds.set(context.id, null);
  });
  session.on("Runtime.executionContextDestroyed", ({ executionContextId }) => {
    worlds.delete(executionContextId);
  });
  session.on("Runtime.executionContextsCleared", () => {
    worlds.clear();
    current = null;
  });
  session.on("Runtime.bindingCalled", (event) => {
    const { executionContextId: contextId, payload } = event;
    if (event.name !== name || !worlds.has(contextId)) return;
    if (payload === "") {
      current = pickUp(contextId);
      worlds.set(contextId, current);
    } else {
      serve(worlds.get(contextId) ?? null, JSON.parse(payload) as PortCall);
    }
  });

  async function pickUp(contextId: number): Promise<string | undefined> {
    try {
      const { result } = await session.send("Runtime.evaluate", {
        contextId,
        expression: `(() => { const port = ${name}; delete globalThis.${name}; return port; })()`,
      });
      return result.objectId;
    } catch {
      return undefined; // The page went away in the meantime.
    }
  }

  async function serve(port: Promise<string | undefined> | null, call: PortCall): Promise<void> {
    let message: string;
    try {
      message = spell({
        call: call.call,
        answer: (await answer(call.method, call.payload)) ?? null,
      });
    } catch (error) {
      message = spell({ call: call.call, failure: messageOf(error) });
    }
    await speak(port, message);
  }

  async function speak(port: Promise<string | undefined> | null, message: string): Promise<void> {
    const objectId = await port;
    if (!objectId) return;
    const sent: Promise<unknown>[] = [];
    // All at once, so that nothing else comes between the pieces.
    for (let at = 0; at < message.length; at += LONGEST_PIECE) {
      const end = at + LONGEST_PIECE;
      sent.push(
        session.send("Runtime.callFunctionOn", {
          objectId,
          functionDeclaration: "function (piece, isLast) { this(piece, isLast); }",
          arguments: [{ value: message.slice(at, end) }, { value: end >= message.length }],
          silent: true,
        }),
      );
    }
    try {
      await Promise.all(sent);
    } catch {
      // The page went away in the meantime.
    }
  }

  await Promise.all([
    session.send("Runtime.addBinding", { name, executionContextName: world }),
    session.send("Page.addScriptToEvaluateOnNewDocument", { source: script, worldName: world }),
  ]);
  return {
    push(push, payload) {
      if (current) speak(current, spell({ push, payload }));
    },
  };
}

/** A buffer turns itself into a record before the replacer sees it, so the original is looked up. */
function spell(message: PortMessage): string {
  return JSON.stringify(message, function (this: Record<string, unknown>, key, value) {
    const original = this[key];
    if (!(original instanceof Uint8Array)) return value;
    const { buffer, byteOffset, byteLength } = original;
    return { [BYTES]: Buffer.from(buffer, byteOffset, byteLength).toString("base64") };
  });
}
