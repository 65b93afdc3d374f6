/**
 * Tunnel termination: a port of a 10 Gb/s unit becomes a host with an address of its own, to which a
 * switch or router sends its tunnelled traffic.
 */

export {
  configure,
  NEEDS_SPAN,
  pause,
  resume,
  shutdown,
  watchedElsewhere,
} from "./tunnel/service.ts";
export { status } from "./tunnel/status.ts";
