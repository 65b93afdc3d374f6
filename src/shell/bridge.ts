/** The shell's end of a page's line: answers its calls and pushes to it, across page loads. */

import type { CDPSession } from "puppeteer-core";
import { spellBytes } from "../core/shared/bytesrecord.ts";
import { messageOf } from "../core/shared/failure.ts";
import type { LongLists } from "./longlists.ts";
import { ORIGIN, type PortCall, type PortMessage } from "./page/messages.ts";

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
  readonly lists: LongLists;
}

export async function openBridge(session: CDPSession, options: BridgeOptions): Promise<Bridge> {
  const { name, script, world, answer, lists } = options;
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
    const { call: number, method, payload } = call;
    try {
      const { answer: head, rest } = lists.part((await answer(method, payload)) ?? null);
      await speak(port, { call: number, answer: head, rest });
    } catch (error) {
      await speak(port, { call: number, failure: messageOf(error) });
    }
  }

  async function speak(
    port: Promise<string | undefined> | null,
    message: PortMessage,
  ): Promise<void> {
    const text = spell(message);
    const objectId = await port;
    if (!objectId) return;
    try {
      await session.send("Runtime.callFunctionOn", {
        objectId,
        functionDeclaration: "function (text) { this(text); }",
        arguments: [{ value: text }],
        silent: true,
      });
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
      if (current) speak(current, { push, payload });
    },
  };
}

export const spell = (value: unknown): string =>
  JSON.stringify(
    spellBytes(value, ({ buffer, byteOffset, byteLength }) =>
      Buffer.from(buffer, byteOffset, byteLength).toString("base64"),
    ),
  );
