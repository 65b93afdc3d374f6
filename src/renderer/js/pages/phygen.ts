/** The packet generators that copper and single-pair units have in their PHYs. */

import { isSpe } from "../opts.ts";
import type { Page, PageContext } from "../types.ts";
import { copperGenerators } from "./phygen/copper.ts";
import { t1lGen } from "./phygen/t1l.ts";

export const createPhyGen = (context: PageContext): Page =>
  isSpe(context.device()) ? t1lGen(context) : copperGenerators(context);
