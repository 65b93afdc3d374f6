/** The bridge methods that the device host answers, all by the one table of their routes. */

import type { BridgeRoute } from "../../core/shared/bridge.ts";
import type { AppContext } from "./context.ts";

/** What only the Diagnostic page offers, and no page may do without it. */
const DESTRUCTIVE = new Set(["eepromErase", "flashErase"]);

/** The answer of the host, or the one that the route names for a unit that is not listed. */
export async function askHost(
  { host, devices }: Pick<AppContext, "host" | "devices">,
  route: BridgeRoute,
  args: readonly unknown[],
  diagnostic: boolean,
): Promise<unknown> {
  const { by, op = "", unlisted = null } = route;
  const id = args[0] as number;
  const rest = args.slice(1).map((value, index) => withBytes(route, index + 1, value));
  switch (by) {
    case "dev": {
      const unit = devices.get(id);
      if (!unit) return unlisted;
      const answer = await unit.device[op]?.(...rest);
      if (answer === true && route.event) {
        host.logCall(id, "event", [rest[0] ? "Port B" : "Port A", route.event]);
      }
      return withText(route, answer);
    }
    case "feat":
      return devices.has(id) ? host.featCall(id, op ? [op, ...rest] : rest) : unlisted;
    case "cap":
      return DESTRUCTIVE.has(op) && !diagnostic ? false : host.capCall(id, op, rest);
    case "diag":
      return host.diagCall(id, op, rest);
    case "tun":
      return host.tunCall(id, op, rest);
    case "self":
      return host.selfCall(id, op, rest[0]);
    case "frames":
      return host.framesCall(id, op, rest);
    case "log":
      return host.logCall(id, op, rest);
    case "app":
      throw new Error("not for the device host");
  }
}

function withBytes({ args, bytesIn }: BridgeRoute, index: number, value: unknown): unknown {
  switch (bytesIn?.[args[index] ?? ""]) {
    case "bytes":
      return Buffer.from(value as string, "base64");
    case "records":
      return (value as { data: string }[]).map((record) => ({
        ...record,
        data: Buffer.from(record.data, "base64"),
      }));
    default:
      return value;
  }
}

function withText({ bytesOut }: BridgeRoute, answer: unknown): unknown {
  if (!bytesOut || answer === null) return answer;
  if (bytesOut === "bytes") return base64(answer);
  const record = answer as { data: unknown };
  return { ...record, data: base64(record.data) };
}

const base64 = (bytes: unknown) => Buffer.from(bytes as Uint8Array).toString("base64");
