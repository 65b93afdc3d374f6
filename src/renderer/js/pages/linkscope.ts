import type { Page } from "../types.ts";
import { unbuilt } from "./unbuilt.ts";

export const createLinkScope = (): Page => unbuilt("Link Scope");
