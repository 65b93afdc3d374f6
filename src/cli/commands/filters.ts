import { pending } from "./pending.ts";

export const commands = pending("typefilter", "filter", "rawframe", "speedmode", "mode");
