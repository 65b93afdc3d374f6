/** The scans that a port offers: the button of the one that runs is its Stop. */

import { t } from "../../i18n.ts";
import { el, help, messageLine, setText, switchInput, toggle } from "../../ui.ts";
import { NO_LINK } from "./session.ts";
import { FPGA, fpgaOf, linkLost, type Said, type Scope, type ScopePort } from "./state.ts";

const COPPER =
  "Copper SFP with a PHY: the eye would be the module's internal link, not the cable - Link Scope is not available on this port";

const SCAN_HELP = "The link only has to be up - an idle 10G link paints a full eye on its own.";
/**
 * Stands in for the text above on units whose FPGA is below SECTIONS.
 */
const SCAN_HELP_SILENCED =
  "The link only has to be up - an idle 10G link paints a full eye on its own. Not available while a capture runs.";

/**
 * `quick` and `deep` are handed on as bare functions and must work without `this`; `stop` is
 * called on the object.
 */
export interface ScanActions {
  quick(): void;
  deep(): void;
  stop(): void;
}

/** A failure's own words are among the values. */
function told({ text, values = {} }: Said): string {
  // Only strings are translated; numbers go into the sentence as they are.
  const said = Object.entries(values).map(([name, value]) => [
    name,
    typeof value === "string" ? t(value) : value,
  ]);
  return t(text, Object.fromEntries(said));
}

/**
 * Null means that a scan may begin. Copper is asked first, so a copper port without a link gives
 * the reason that a new link would not cure.
 */
function unavailable(port: ScopePort): string | null {
  if (port.copper) return COPPER;
  return linkLost(port) ? NO_LINK : null;
}

export function createControls(scope: Scope, port: ScopePort, actions: ScanActions) {
  const button = (start: () => void, title: string) =>
    el("button", {
      type: "button",
      class: "primary",
      title,
      // The port is asked at the click, not when the button is made, so the same button starts a
      // scan or stops the running one.
      onclick: () => (port.scan ? actions.stop() : start()),
    });
  const quick = button(actions.quick, "One sweep of this eye, at full detail.");
  const deep = button(
    actions.deep,
    "Looks at the eye several times, each look longer: a longer look catches rarer events. From how the opening closes as the look grows it separates the jitter the cable causes from the jitter noise causes, and gives the margin left at one error in 1e12.",
  );
  // Only notes the choice on the port; switching it starts no scan by itself.
  const loop = toggle("Continuous", port.continuous, (on) => {
    port.continuous = on;
  });
  loop.title = t(
    "Sweep over and over and refresh the eye live, in less detail so it keeps up. Both ports can run at once - they take turns on the shared stream.",
  );
  const status = messageLine();

  function show(made: HTMLButtonElement, name: string, runs: boolean, isOff: boolean): void {
    setText(made, t(runs ? "Stop" : name));
    made.classList.toggle("danger", runs);
    made.classList.toggle("primary", !runs);
    // While a scan runs, `isOff` is true for both buttons; `runs` keeps its own one enabled. In a
    // deep scan, Deep reads Stop and can be clicked, and Quick is disabled.
    made.disabled = isOff && !runs;
  }

  return {
    root: el(
      "div",
      { class: "scope-controls" },
      quick,
      loop,
      deep,
      help(() => (fpgaOf(scope) < FPGA.SECTIONS ? SCAN_HELP_SILENCED : SCAN_HELP)),
    ),
    status,

    refresh() {
      const { scan, said } = port;
      // A running scan hides the reason, so a link lost midway doesn't take the place of its
      // state.
      const reason = scan ? null : unavailable(port);
      const isOff = !!scan || reason !== null;
      // Every kind but a deep scan has its Stop here.
      show(quick, "Quick scan", !!scan && scan.kind !== "deep", isOff);
      show(deep, "Deep scan", scan?.kind === "deep", isOff);
      // without a sequencer a scan is far too slow to go on and on
      switchInput(loop).disabled = isOff || fpgaOf(scope) < FPGA.SEQUENCER;
      // The port's own message goes before the reason why no scan can start.
      if (said) status.say(told(said), "bad");
      else status.say(reason ? t(reason) : "");
    },
  };
}
