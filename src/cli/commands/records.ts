import { die } from "../args.ts";
import type { Changes, Command, Commands } from "../command.ts";
import { readers } from "../readers.ts";

/** An older command word for a reader; it takes one word of its own at most. */
function older(reader: Command, accepted: string, otherwise: string): Command {
  return (call) => {
    const [word = accepted] = call.words;
    return word === accepted ? reader(call) : die(otherwise);
  };
}

const { phy, speed, capture, sfp, cablediag, power } = readers;

export const commands: Commands = {
  phy,
  speed,
  capture,
  sfp,
  cablediag,
  power,
  directcapture: older(
    capture,
    "status",
    "directcapture: status (start and stop are in kelvane-wren-cmd and the Manager)",
  ),
  cabletest: older(
    cablediag,
    "diag",
    "cabletest: diag (the tests themselves are in kelvane-wren-cmd and the Manager)",
  ),
  portcontrol: older(speed, "show", "portcontrol: show"),
};

export const changes: Changes = [];
