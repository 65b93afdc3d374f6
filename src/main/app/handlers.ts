/** Everything the application process answers the window itself. */

import { clockHandlers } from "./clocks.ts";
import type { AppContext, AppHandlers } from "./context.ts";
import { fileHandlers } from "./files.ts";
import { firmwareHandlers } from "./firmwareupdate.ts";
import { generatorHandlers } from "./generatorfiles.ts";
import { networkHandlers } from "./network.ts";
import { reportHandlers } from "./report.ts";
import { storedHandlers } from "./storedcopy.ts";
import { themeHandlers } from "./theme.ts";
import { wiresharkHandlers } from "./wiresharkhandlers.ts";

export function appHandlers(context: AppContext): AppHandlers {
  return {
    ...themeHandlers(context),
    ...storedHandlers(context),
    ...reportHandlers(context),
    ...fileHandlers(context),
    ...firmwareHandlers(context),
    ...generatorHandlers(context),
    ...clockHandlers(context),
    ...networkHandlers(context),
    ...wiresharkHandlers(context),
  };
}
