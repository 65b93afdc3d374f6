/** The first bitstreams with what several programs, or several of their parts, ask a unit for. */

/** The microburst detector, and the unit's clock with it. */
export const FPGA_DETECTOR = 353;
/** From this one on the detector tells finished seconds. */
export const FPGA_SUMMARY = 385;
/** Lock and error counts of the 10 Gb/s receivers. */
export const FPGA_PCS = 403;
/** Receivers whose equalisers can be held. */
export const FPGA_EQUALISERS = 444;
/** The stage that cuts tunnel headers off. */
export const FPGA_TUNNEL_CUT = 448;
/** From this one on the detector's figures travel in the stream, and nowhere else. */
export const FPGA_STREAM = 466;
/** From this one on a unit runs either the capture or the generator firmware. */
export const FPGA_KINDS = 470;
/** From this one on every USB request carries stream sections. */
export const FPGA_SECTIONS = 480;
