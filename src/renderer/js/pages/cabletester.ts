/** What is wrong with the cables in a copper or single-pair unit's ports, and at how many metres. */

import { isSpe } from "../opts.ts";
import type { Page, PageContext } from "../types.ts";
import { copperTester } from "./cabletester/copper.ts";
import { speTester } from "./cabletester/singlepair.ts";

export const createCableTester = (context: PageContext): Page =>
  isSpe(context.device()) ? speTester(context) : copperTester(context);
