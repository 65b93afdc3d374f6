import type { Page } from "../types.ts";
import { unbuilt } from "./unbuilt.ts";

export const createPhyGen = (): Page => unbuilt("Packet Generator");
