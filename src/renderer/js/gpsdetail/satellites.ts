/** Every satellite that a receiver has listed, with its signal. */

import type { GpsSatellite } from "../../../core/shared/gps.ts";
import { systemColour } from "../chart/skyplot.ts";
import { t } from "../i18n.ts";
import { el, setText, type TableRow, table } from "../ui.ts";

/** Percent of the bar's full length, which stands for 50 dB-Hz. */
const barLength = (snr: number | null) =>
  snr ? Math.min(100, Math.max(4, ((snr - 10) / 40) * 100)) : 0;

const degreesText = (degrees: number | null) => (degrees === null ? "—" : `${degrees}°`);

/** The drawn cells of one satellite. They are kept, so that what is selected in them stays so. */
function satelliteLine(system: string) {
  const colour = `--system: var(--series-${systemColour(system) + 1})`;
  const name = el("span", { class: "gps-system", style: colour }, system);
  const bar = el("span");
  const strength = el("span");
  const signal = el(
    "span",
    { class: "gps-signal", style: colour },
    el("span", { class: "gps-strength" }, bar),
    strength,
  );
  return ({ prn, elev, az, snr, used }: GpsSatellite) => {
    name.classList.toggle("unheard", !snr);
    bar.style.width = `${barLength(snr)}%`;
    setText(strength, snr ? `${snr} dB-Hz` : t("not heard"));
    return { cells: [name, prn, degreesText(elev), degreesText(az), signal, used ? "●" : ""] };
  };
}

export function satelliteTable() {
  const lines = new Map<string, ReturnType<typeof satelliteLine>>();
  const root = table<TableRow>(
    [
      "System",
      "Satellite",
      { label: "Elevation", num: true },
      { label: "Azimuth", num: true },
      { label: "Signal", num: true },
      "In the fix",
    ],
    [],
  );
  root.classList.add("satellites", "selectable");

  function rowOf(satellite: GpsSatellite) {
    const key = `${satellite.system} ${satellite.prn}`;
    const line = lines.get(key) ?? satelliteLine(satellite.system);
    lines.set(key, line);
    return line(satellite);
  }

  return {
    root,
    show: (satellites: readonly GpsSatellite[]) => root.setRows(satellites.map(rowOf)),
  };
}
