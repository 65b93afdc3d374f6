/**
 * Tells by its readings when a unit is back that was away for a moment: it may have started anew, with
 * the settings that it had saved. One that is only slow or busy was not away.
 */

import type { Reading } from "../../core/shared/reading.ts";

const AWAY_READINGS = 2;

export function noticeReturns(): (reading: Reading) => boolean {
  let silent = 0;
  return ({ selfTest, links }) => {
    if (selfTest) return false;
    const isBack = Boolean(links) && silent >= AWAY_READINGS;
    silent = links ? 0 : silent + 1;
    return isBack;
  };
}
