import { version } from "../../package.json";

/** The tool's version is the application's; a last ".0" is left out. */
export const TOOL_VERSION = version.replace(/\.0$/, "");
