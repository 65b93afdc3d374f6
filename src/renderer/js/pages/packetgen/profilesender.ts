/** Keeps the unit's profile as the page shows it. */

import type { GeneratorProfile } from "../../../../core/shared/unitrecords.ts";
import type { PacketGen } from "./parts.ts";
import { profileOf } from "./profile.ts";

interface ProfileSender {
  /** Ends when the unit has answered to the profile as it then stands. */
  send(): Promise<void>;
  /** Whether the unit refused the last one. */
  readonly refused: boolean;
  /** Whether the profile that the unit sends by is this page's at all. */
  readonly sent: boolean;
  /** The engine rests: whoever starts it next gives it a profile, or wants none. */
  forget(): void;
}

export function createProfileSender({
  context,
  state,
}: Pick<PacketGen, "context" | "state">): ProfileSender {
  let refused = false;
  let sent = false;
  let sending: Promise<void> | null = null;
  let next: GeneratorProfile | null = null;

  async function transmit(): Promise<void> {
    while (next) {
      const profile = next;
      next = null;
      // without a frame, a share of the link is no gap
      const means = !profile.rateDomain || profile.frameBytes > 0;
      sent ||= means;
      refused = means && (await kelvane.pktgenProfile(context.deviceId(), profile)) !== true;
    }
  }

  return {
    get refused() {
      return refused;
    },
    get sent() {
      return sent;
    },
    forget() {
      sent = false;
    },

    send() {
      next = profileOf(state.now);
      sending ??= transmit().finally(() => {
        sending = null;
      });
      return sending;
    },
  };
}
