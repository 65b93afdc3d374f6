/** Which tunnels a port can be set to terminate, in words. */

import {
  BY_NAME,
  ENCAPSULATIONS,
  pickedEncap,
  type TunnelKind,
} from "../../../../core/shared/tunnel.ts";
import { t } from "../../i18n.ts";
import { listed, withAside } from "../../phrases.ts";
import { AUTO } from "../../tunnelsettings.ts";
import type { Option } from "../../ui.ts";

const IPV6 = 0x86dd;

/**
 * The kinds that have arrived, the names of the others, and the choice, should it be neither. It may be at
 * work all the same: behind a filter, the tunnel of an earlier run is taken up unseen.
 */
export function pickOptions(
  kinds: readonly TunnelKind[],
  pick: string,
  isAtWork = false,
): Option[] {
  const isSeen = (name: string) => kinds.some(({ encap }) => encap === name);
  const options: Option[] = [
    [AUTO, "Auto — the first one seen"],
    ...kinds.map((kind): Option => [kind.key, labelOf(kind, kinds)]),
    ...ENCAPSULATIONS.filter((name) => !isSeen(name)).map((name): Option => [BY_NAME + name, name]),
  ];
  if (options.some(([value]) => value === pick)) return options;
  const encap = pickedEncap(pick);
  const isNamed = pick.startsWith(BY_NAME) || isAtWork;
  return [...options, [pick, isNamed ? encap : withAside(encap, t("waiting"))]];
}

export function labelOf(kind: TunnelKind, kinds: readonly TunnelKind[]): string {
  const { encap, frames, offset } = kind;
  const alike = kinds.filter((other) => other.encap === encap);
  const parts = [
    encap,
    kind.vlan > 0 && t("VLAN {v}", { v: kind.vid }),
    kind.innerEtype === IPV6 && t("inner IPv6"),
    alike.length > 1 && t("inner frame at {n} B", { n: offset }),
  ];
  const count = frames === 1 ? t("1 frame") : t("{n} frames", { n: frames.toLocaleString() });
  return `${listed(...parts)} — ${count}`;
}
