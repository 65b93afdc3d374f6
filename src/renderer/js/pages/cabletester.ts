import type { Page } from "../types.ts";
import { unbuilt } from "./unbuilt.ts";

export const createCableTester = (): Page => unbuilt("Cable Tester");
