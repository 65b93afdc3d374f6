export { NETWORKS, setNetwork, setTransport, TRANSPORTS } from "./payloadlayers/headers.ts";
export { type LayerPayload, payloadOf, setPayload } from "./payloadlayers/payload.ts";
export { payloadKind } from "./payloadlayers/slot.ts";
