import type { Page } from "../types.ts";
import { unbuilt } from "./unbuilt.ts";

export const createDiagnostic = (): Page => unbuilt("Diagnostic");
