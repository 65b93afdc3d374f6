import type { Page } from "../types.ts";
import { unbuilt } from "./unbuilt.ts";

export const createFilters = (): Page => unbuilt("Filters");
