/** The window's place on the screen: kept no smaller than allowed, and told when its state changes. */

import type { CDPSession, Protocol } from "puppeteer-core";
import type { WindowOptions, WindowState, WindowStateEvent } from "./shell.ts";

export async function watchBounds(session: CDPSession, options: WindowOptions) {
  const { minWidth, minHeight, events } = options;
  const { windowId } = await session.send("Browser.getWindowForTarget");
  // The last state seen other than minimized: changed() compares against it and restore() goes
  // back to it.
  let before: Protocol.Browser.WindowState = "normal";

  // The order of the checks matters: going from full screen straight to maximized is told as
  // leave-full-screen, not as maximize.
  const event = (now: Protocol.Browser.WindowState): WindowStateEvent | null => {
    if (now === "maximized" && before === "normal") return "maximize";
    if (now === "fullscreen") return "enter-full-screen";
    if (before === "fullscreen") return "leave-full-screen";
    return before === "maximized" && now === "normal" ? "unmaximize" : null;
  };
  const read = async (): Promise<WindowState & { state: Protocol.Browser.WindowState }> => {
    const { bounds } = await session.send("Browser.getWindowBounds", { windowId });
    const { left = 0, top = 0, width = 0, height = 0, windowState: state = "normal" } = bounds;
    const maximized = state === "maximized";
    return { x: left, y: top, width, height, maximized, fullscreen: state === "fullscreen", state };
  };

  return {
    async changed(): Promise<void> {
      const { state, ...now } = await read();
      // Returning before the state is stored lets a maximized window be minimized and brought back
      // without any event.
      if (state === "minimized") return;
      const name = state === before ? null : event(state);
      // Stored only after event() has compared the new state with the old one.
      before = state;
      if (name) events.stateChanged(name, now);
      // Only a normal window is held to the minimum. With a minimum of 400 by 300, one of 350 by
      // 500 becomes 400 by 500.
      if (state !== "normal" || (now.width >= minWidth && now.height >= minHeight)) return;
      await session.send("Browser.setWindowBounds", {
        windowId,
        bounds: {
          width: Math.max(now.width, minWidth),
          height: Math.max(now.height, minHeight),
        },
      });
    },
    async restore(): Promise<void> {
      const { state } = await read();
      if (state !== "minimized") return;
      const bounds = { windowState: before };
      await session.send("Browser.setWindowBounds", { windowId, bounds });
    },
  };
}
