import type { Page } from "../types.ts";
import { unbuilt } from "./unbuilt.ts";

export const createLogs = (): Page => unbuilt("Logs");
