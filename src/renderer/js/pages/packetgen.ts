import type { Page } from "../types.ts";
import { unbuilt } from "./unbuilt.ts";

export const createPacketGen = (): Page => unbuilt("Packet Generator");
