export { messageOf } from "./shared/failure.ts";
