import { version } from "../../package.json";
import { shownVersion } from "../core/shared/versions.ts";

/** The tool's version is the application's. */
export const TOOL_VERSION = shownVersion(version);
