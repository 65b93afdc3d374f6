import type { Family } from "../sets.ts";
import { fixed } from "./rows.ts";

// Foundation Fieldbus over high-speed Ethernet: IEC 61158, type 5.
//
//  version 1 | options 1 | protocol 6 bits, type 2 | service 1 | address 4 |
//  length 4, all of it | …

const ffhse = fixed(
  "ff",
  "Foundation Fieldbus HSE",
  [
    ["ver", "FDA Version", 1],
    ["opts", "FDA Message Header: Options", 1, "hex"],
    ["proto", "Protocol and Type", 1, "hex"],
    ["svc", "Service", 1, "hex"],
    ["addr", "FDA Address", 4, "hex"],
    ["len", "Message Length", 4],
  ],
  { rest: "Service data" },
);

export const ffhseFamily: Family = {
  udp: { 1089: ffhse, 1090: ffhse, 1091: ffhse },
  short: { ff: "FF HSE" },
};
