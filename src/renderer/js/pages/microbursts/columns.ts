/** The columns of the table of senders, each with what it means. */

import type { TreeColumn } from "../../ui.ts";

/**
 * Sets `num` in one place for the seven measured columns. Port and Sender hold text and are
 * written out without it.
 */
const figure = (label: string, help: string): TreeColumn => ({ label, num: true, help });

/**
 * The order is that of the table from left to right, and the empty first heading has neither name
 * nor help. The two loads differ in more than average and maximum: by its help text, the average
 * divides all bytes by all burst time, so long bursts weigh more. One of 90 µs at 100 % and one of
 * 10 µs at 20 % give 92 %, not 60 %.
 */
export const COLUMNS: readonly TreeColumn[] = [
  "",
  {
    label: "Port",
    help: "The cage the traffic arrived on. A sender that reaches both is listed once per port: these are two links, and the device counts them apart.",
  },
  {
    label: "Sender",
    help: "Who carried more than half the bytes of the burst: by IP where the device could read one, by MAC otherwise. Port Oversubscription gathers the bursts that no single sender dominated: many talkers at once, or a span port that carries a whole segment. A row unfolds into the seconds behind it.",
  },
  figure(
    "Bursts",
    "How many bursts of this sender closed inside the chosen window. A burst is a stretch of traffic that the device saw as continuous; it closes when the link goes quiet again.",
  ),
  figure(
    "Longest",
    "The burst duration that the histogram bins: the whole burst, not its saturated part. That one is in the next columns, and always reads shorter. Of several bursts in one second, it is what one of them surely lasted.",
  ),
  figure(
    "Flat out avg",
    "Per burst, the time the link spent at 100 % of its rate, averaged over this sender's bursts: the part that fills a buffer downstream.",
  ),
  figure(
    "Flat out max",
    "The longest unbroken stretch at 100 % inside any one of this sender's bursts: what a receiving buffer has to absorb in one go.",
  ),
  figure("Bytes/burst", "The bytes of this sender's bursts, divided by their number."),
  figure(
    "Load avg",
    "The bytes of all this sender's bursts over the time those bursts lasted, as a share of the link rate. The quiet between them does not count.",
  ),
  figure("Load max", "The same for the single hardest-pushing burst."),
];
