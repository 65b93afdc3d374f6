/** Every page a unit can have, in the order of the rail, and the one of all units together. */

import { createCableTester } from "../pages/cabletester.ts";
import { createCapture } from "../pages/capture.ts";
import { createDashboard } from "../pages/dashboard.ts";
import { createDevice } from "../pages/device.ts";
import { createDiagnostic } from "../pages/diagnostic.ts";
import { createFilters } from "../pages/filters.ts";
import { createLinkScope } from "../pages/linkscope.ts";
import { createLogs } from "../pages/logs.ts";
import { createMicrobursts } from "../pages/microbursts.ts";
import { createNetPorts } from "../pages/netports.ts";
import { createPacketGen } from "../pages/packetgen.ts";
import { createPacketStats } from "../pages/packetstats.ts";
import { createPhyGen } from "../pages/phygen.ts";
import { createPorts } from "../pages/ports.ts";
import { createTiming } from "../pages/timing.ts";
import { createTunnel } from "../pages/tunnel.ts";
import type { PageFactory } from "../types.ts";

export { createCaptureControl } from "../pages/capturecontrol.ts";

export interface PageRow {
  readonly icon: string;
  readonly create: PageFactory;
}

/**
 * The title and the test whether a unit shows a page are the page's own. Two titles occur twice,
 * for units of different kinds.
 */
export const PAGES: readonly PageRow[] = [
  { icon: "dashboard", create: createDashboard },
  { icon: "statistics", create: createPacketStats },
  { icon: "microburst", create: createMicrobursts },
  { icon: "ports", create: createPorts },
  { icon: "tunnel", create: createTunnel },
  { icon: "ports", create: createNetPorts },
  { icon: "cable_tester", create: createCableTester },
  { icon: "packet_gen", create: createPhyGen },
  { icon: "packet_gen", create: createPacketGen },
  { icon: "link_scope", create: createLinkScope },
  { icon: "filters", create: createFilters },
  { icon: "capture", create: createCapture },
  { icon: "logs", create: createLogs },
  { icon: "timing", create: createTiming },
  { icon: "device", create: createDevice },
  ...(kelvane.diagnosticPage ? [{ icon: "counters", create: createDiagnostic }] : []),
];
