import type { Page } from "../types.ts";
import { unbuilt } from "./unbuilt.ts";

export const createPacketStats = (): Page => unbuilt("Packet Statistics");
