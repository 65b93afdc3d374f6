/** What the page has to say in a report: every port with an eye, or at least a reference. */

import { t } from "../../i18n.ts";
import { fixed } from "../../locale.ts";
import { chartOf, type Fact, facts, note, type ReportBlock } from "../../report.ts";
import { errorRate, percent } from "./amounts.ts";
import type { PortCard } from "./card.ts";
import type { Baseline } from "./records.ts";
import { loadBaseline } from "./reference.ts";
import type { ScopePort } from "./state.ts";

/** How wide the drawings are on paper. */
const PICTURE = 620;

/**
 * A missing date and a rate of zero both become a dash, so a reference without them still fills
 * all four rows.
 */
const referenceRows = ({ at, hOpen, vOpen, ber }: Baseline): Fact[] => [
  [t("Stored"), at ? new Date(at).toLocaleString() : "—"],
  [t("H opening"), `${percent(hOpen)} % UI`],
  [t("V opening"), `${percent(vOpen)} %`],
  [t("Measured to"), ber > 0 ? errorRate(ber) : "—"],
];

/** A row for what the card tells, if it does. */
function shown(label: string, { textContent, hidden }: HTMLElement): Fact | null {
  // Blank text, the dash and a hidden element all give null, so a placeholder never reaches the
  // report as a figure.
  const text = textContent?.trim();
  return text && text !== "—" && !hidden ? [t(label), text] : null;
}

/**
 * Takes figures, words and drawings from the card as they stand, so the card must be up to date
 * before this runs. Entries may be null where the port lacks something.
 */
export function findings(port: ScopePort, card: PortCard): (ReportBlock | null)[] {
  const name = `${t("Port")} ${port.letter}`;
  const titled = (what: string) => `${name} — ${t(what)}`;
  const base = loadBaseline(port);
  const reference = base && facts(titled("reference"), referenceRows(base));
  // Without an eye only a stored reference is worth reporting; a port with neither gives an empty
  // list.
  if (!port.lastEye) {
    return reference
      ? [reference, note(t("No scan in this session to compare with the reference."))]
      : [];
  }
  const { rxNow, pcsErr, last } = port;
  // The power is tested against null, not for truth, because 0 dBm is a real reading.
  const scan = facts(titled("eye scan"), [
    shown("Verdict", card.verdictChip),
    [t("Link"), last?.oneGig ? "1 Gb/s" : "10 Gb/s"],
    shown("H opening", card.mH),
    shown("V opening", card.mV),
    shown("Measured to", card.mBer),
    shown("Bits compared", card.mData),
    shown("Estimated BER", card.mBerEst),
    shown("Deterministic jitter", card.mDJ),
    shown("Random jitter", card.mRJ),
    rxNow !== null && [t("RX power"), `${fixed(rxNow, 1)} dBm`],
    [t("PCS receive errors"), pcsErr],
    shown("Scan", card.result),
  ]);
  // The reference line counts only with a reference, as it may otherwise just say that none is
  // stored. Empty texts drop out, which also covers a diagnosis hidden for having nothing to say.
  const words = [reference && card.baseLine, card.advice, card.diag, card.fixes]
    .map((element) => element?.textContent?.trim())
    .filter((text) => !!text);
  return [
    scan,
    reference,
    ...words.map((text) => note(text ?? "")),
    port.qual && chartOf(titled("link quality"), card.quality, 66, PICTURE),
    chartOf(titled("eye diagram"), card.eye, PICTURE / 2, PICTURE),
    port.bathtub && chartOf(titled("jitter"), card.bathtub, 210, PICTURE),
    chartOf(titled("RX power"), card.rxChart, 110, PICTURE),
  ];
}
