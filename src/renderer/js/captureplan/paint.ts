/** Draws a plan: a box for each file, what follows the last one, and the loop of a ring. */

import { exampleName } from "../../../core/shared/capturename.ts";
import { font } from "../chart/surface.ts";
import { LONGEST_NAME } from "../diskcapture/names.ts";
import { t } from "../i18n.ts";
import { paletteColour } from "../ui/theme.ts";
import { boundaryDate, clockLabel, fitName } from "./names.ts";
import {
  type FileCount,
  filesOf,
  hasBoth,
  limitLabel,
  onTheClock,
  type PlanConfig,
  timeLabel,
} from "./plan.ts";
import { type Entry, fitSequence, gapWidth } from "./sequence.ts";

const BOX_W = 104;
const BOX_MOST = 200;
const BOX_H = 70;
const ARROW_W = 30;
const RING_H = 30;
const MARGIN = 8;
const END_W = 110;
const FOLD = 12;
/**
 * From the top: 8 of margin and 30 for the loop put the boxes at 38, their middle at 73 and the
 * loop's line at 13. Names stand at 38 + 70 + 13 = 121, so a change here must still fit the canvas
 * height of 126.
 */
const TOP = MARGIN + RING_H;
const MIDDLE = TOP + BOX_H / 2;
const LOOP_Y = TOP - 25;

const colours = () => ({
  accent: paletteColour("series-1"),
  text: paletteColour("text"),
  muted: paletteColour("muted"),
  bad: paletteColour("bad"),
  surface: paletteColour("surface-card"),
});

/** Everything the strokes need. */
interface Pen {
  readonly ctx: CanvasRenderingContext2D;
  readonly colour: ReturnType<typeof colours>;
}

const small = () => font(12);
const strong = () => font(13, 700);

/**
 * Measures first, then lays out, then paints from left to right, with `x` as the left edge of what
 * comes next. One `now` serves all boxes, so that the end of one file and the beginning of the
 * next agree.
 */
export function paintPlan(ctx: CanvasRenderingContext2D, plan: PlanConfig, width: number): void {
  const pen: Pen = { ctx, colour: colours() };
  const now = new Date();
  const files = filesOf(plan);
  // Leaves its font set in the context, so whatever writes text later sets its own again.
  const widthOf = (text: string, as: string) => {
    ctx.font = as;
    return ctx.measureText(text).width;
  };

  // Files 1 and 2 stand for all: on the clock the first has words of its own below its times, and
  // the later ones share theirs.
  const inside = [
    widthOf(widestText(plan), strong()) + 18,
    ...[1, 2].map((file) => widthOf(boxTexts(plan, file, now)[1], small()) + 14),
  ];
  const box = Math.min(BOX_MOST, Math.max(BOX_W, ...inside));
  const ending = files.ring ? null : endingOf(files, plan);
  // The words begin 48 behind the last entry, see paintEnding; 52 leaves them 4 more.
  const endRoom = ending ? Math.max(END_W, 52 + widthOf(ending.words, small())) : 0;
  const layOut = (nameRoom: number) => {
    // Names are centred below their boxes and may be wider, so the arrow must keep them 14 apart.
    // With a name of 180 and a box of 104 the least arrow is 90, and 42 are kept free on each side
    // for the overhang.
    const least = Math.max(ARROW_W, nameRoom + 14 - box);
    const overhang = Math.max(0, (nameRoom - box) / 2 + 4);
    const room = width - 2 * MARGIN - endRoom - 2 * overhang;
    const sequence = fitSequence(files, room, box, least);
    const start = Math.max(MARGIN + overhang, (width - sequence.width - endRoom) / 2);
    // The ending stands beside the last box and the name's overhang below it, so they share their
    // room and the larger one counts. Behind a gap no name sticks out.
    const behind = isFile(sequence.entries.at(-1)) ? Math.max(endRoom, overhang) : endRoom;
    return { sequence, start, end: start + sequence.width + behind };
  };
  /** Whole names, but where the plan would then end beyond its picture. */
  let nameRoom = widthOf(nameOf(plan, 1, now), small());
  // fitSequence answers at least one box even where the room is too small, so the end has to be
  // checked. Each round gives the names one pixel less, until the plan fits or they are no wider
  // than a box.
  let layout = layOut(nameRoom);
  while (layout.end > width && nameRoom > box) layout = layOut(--nameRoom);
  const { sequence, start } = layout;

  let x = start;
  let last = start;
  for (const [place, entry] of sequence.entries.entries()) {
    if (entry === "gap") {
      paintGap(pen, x, sequence.arrow);
      x += gapWidth(sequence.arrow);
      continue;
    }
    last = x;
    paintBox(pen, x, box, boxTexts(plan, entry, now));
    // Set again for each file, since paintBox leaves its own font and baseline behind and fitName
    // measures with the font in force. The centred alignment is the one that paintBox has set.
    ctx.fillStyle = pen.colour.muted;
    ctx.font = small();
    ctx.textBaseline = "alphabetic";
    // The room was measured with the first file's name, and others may be a little wider. 8 more
    // still leaves 6 of the 14 between two names.
    const most = Math.max(box, nameRoom) + 8;
    const name = fitName(nameOf(plan, entry, now), most, (text) => ctx.measureText(text).width);
    ctx.fillText(name, x + box / 2, TOP + BOX_H + 13);
    x += box;
    // Only two files side by side get an arrow, as sequenceWidth counts it; a gap brings its own
    // lines.
    if (isFile(sequence.entries[place + 1])) {
      paintArrow(pen, x + 4, x + sequence.arrow);
      x += sequence.arrow;
    }
  }
  if (ending) paintEnding(pen, x, ending);
  else paintRing(pen, start + box / 2, last + box / 2, files.total);
}

const isFile = (entry: Entry | undefined) => typeof entry === "number";

/** A whole page of text, pasted by mistake, would take seconds to fit. */
const nameOf = ({ pattern, localTime }: PlanConfig, file: number, now: Date) =>
  exampleName(pattern, file, now, localTime).slice(0, LONGEST_NAME);

function widestText(plan: PlanConfig): string {
  // Zeros in place of the real times, so that the box keeps its width while the clock moves on.
  if (onTheClock(plan)) return plan.seconds < 60 ? "00:00:00 → 00:00:00" : "00:00 → 00:00";
  return limitLabel(plan) || t("no limit");
}

function boxTexts(plan: PlanConfig, file: number, now: Date): readonly [main: string, sub: string] {
  const { seconds } = plan;
  if (onTheClock(plan)) {
    // The first file begins now, each later one at the border where the one before it ends. At
    // 10:44:31 with files of an hour, the first box ends at 11:00 and the second goes from 11:00
    // to 12:00.
    const from = file === 1 ? now : boundaryDate(file - 1, seconds, now);
    const times = [from, boundaryDate(file, seconds, now)].map((at) => clockLabel(at, seconds));
    return [times.join(" → "), file === 1 ? t("first file, shorter") : timeLabel(seconds)];
  }
  const limit = limitLabel(plan);
  if (limit === "") return [t("no limit"), t("single file")];
  return [limit, hasBoth(plan) ? t("whichever comes first") : t("per file")];
}

/** A sheet with its corner folded. */
function paintBox(
  { ctx, colour }: Pen,
  x: number,
  width: number,
  [main, sub]: readonly [string, string],
): void {
  const [right, bottom] = [x + width, TOP + BOX_H];
  ctx.beginPath();
  ctx.moveTo(x + 6, TOP);
  ctx.lineTo(right - FOLD, TOP);
  ctx.lineTo(right, TOP + FOLD);
  ctx.arcTo(right, bottom, x, bottom, 6);
  ctx.arcTo(x, bottom, x, TOP, 6);
  ctx.arcTo(x, TOP, right, TOP, 6);
  ctx.closePath();
  ctx.fillStyle = colour.accent;
  ctx.strokeStyle = colour.accent;
  ctx.lineWidth = 1.2;
  // Sheet and border share one colour and differ in opacity only. It must be back at 1 before the
  // texts, which would be pale otherwise.
  ctx.globalAlpha = 0.14;
  ctx.fill();
  ctx.globalAlpha = 0.6;
  ctx.stroke();
  ctx.beginPath();
  ctx.moveTo(right - FOLD, TOP);
  ctx.lineTo(right - FOLD, TOP + FOLD);
  ctx.lineTo(right, TOP + FOLD);
  ctx.stroke();
  ctx.globalAlpha = 1;

  ctx.textAlign = "center";
  ctx.textBaseline = "top";
  ctx.fillStyle = colour.text;
  ctx.font = strong();
  // The last argument squeezes a text that is still too wide, which can happen once the box has
  // reached BOX_MOST.
  ctx.fillText(main, x + width / 2, TOP + 20, width - 10);
  ctx.textBaseline = "bottom";
  ctx.fillStyle = colour.muted;
  ctx.font = small();
  ctx.fillText(sub, x + width / 2, bottom - 10, width - 10);
}

function paintLine({ ctx, colour }: Pen, from: number, to: number): void {
  ctx.strokeStyle = colour.muted;
  ctx.lineWidth = 1.5;
  ctx.beginPath();
  ctx.moveTo(from, MIDDLE);
  ctx.lineTo(to, MIDDLE);
  ctx.stroke();
}

/** From one box to the one that begins at `next`. */
function paintArrow(pen: Pen, from: number, next: number): void {
  // The line ends 8 before the box and the head begins 9 before it, so that no slit shows between
  // them.
  paintLine(pen, from, next - 8);
  paintHead(pen, next - 2);
}

function paintHead({ ctx, colour }: Pen, tip: number): void {
  ctx.fillStyle = colour.muted;
  ctx.beginPath();
  ctx.moveTo(tip, MIDDLE);
  ctx.lineTo(tip - 7, MIDDLE - 4);
  ctx.lineTo(tip - 7, MIDDLE + 4);
  ctx.fill();
}

function paintGap(pen: Pen, x: number, arrow: number): void {
  const { ctx } = pen;
  const end = x + gapWidth(arrow);
  // With an arrow of 30 the gap is 70 wide: a line from 4 to 11, dots at 22, 31 and 40, a line
  // from 51 to 60 and the head up to 68.
  const centre = (x + end) / 2 - 4;
  paintLine(pen, x + 4, centre - 20);
  paintLine(pen, centre + 20, end - 10);
  paintHead(pen, end - 2);
  // The dots take the fill colour that paintHead has just set.
  for (const dot of [-9, 0, 9]) {
    ctx.beginPath();
    ctx.arc(centre + dot, MIDDLE, 1.7, 0, 2 * Math.PI);
    ctx.fill();
  }
}

interface Ending {
  readonly words: string;
  readonly stops: boolean;
}

function endingOf({ total }: FileCount, plan: PlanConfig): Ending {
  // A plan without limits counts as one file, but nothing closes that file, so it must not be said
  // to stop after it.
  const stops = total > 0 && limitLabel(plan) !== "";
  return { stops, words: stops ? t("stop after {n} files", { n: total }) : t("until stopped") };
}

function paintEnding(pen: Pen, x: number, { words, stops }: Ending): void {
  const { ctx, colour } = pen;
  paintLine(pen, x + 4, x + 22);
  ctx.textAlign = "left";
  ctx.textBaseline = "middle";
  if (stops) {
    ctx.fillStyle = colour.bad;
    ctx.beginPath();
    ctx.roundRect(x + 26, MIDDLE - 8, 16, 16, 3);
    ctx.fill();
  } else {
    ctx.fillStyle = colour.text;
    ctx.font = font(15, 700);
    ctx.fillText("∞", x + 27, MIDDLE);
  }
  ctx.fillStyle = colour.text;
  ctx.font = small();
  ctx.fillText(words, x + 48, MIDDLE + 1);
}

/** From the last box back to the first; a ring of one file gets a loop of its own. */
function paintRing({ ctx, colour }: Pen, first: number, last: number, total: number): void {
  // With one box both ends would fall together, so they move 24 to either side of its centre.
  const [to, from] = first === last ? [first - 24, last + 24] : [first, last];
  ctx.strokeStyle = colour.accent;
  ctx.fillStyle = colour.accent;
  ctx.lineWidth = 1.6;
  ctx.lineJoin = "round";
  ctx.beginPath();
  ctx.moveTo(from, TOP - 3);
  ctx.arcTo(from, LOOP_Y, to, LOOP_Y, 9);
  ctx.arcTo(to, LOOP_Y, to, TOP, 9);
  ctx.lineTo(to, TOP - 9);
  ctx.stroke();
  ctx.beginPath();
  ctx.moveTo(to, TOP - 2);
  ctx.lineTo(to - 4, TOP - 9);
  ctx.lineTo(to + 4, TOP - 9);
  ctx.fill();

  const words = t("ring buffer: after file {n} the oldest is overwritten", { n: total });
  ctx.font = small();
  const width = ctx.measureText(words).width + 18;
  const middle = (from + to) / 2;
  ctx.beginPath();
  ctx.roundRect(middle - width / 2, LOOP_Y - 10, width, 20, 10);
  // The card's colour first, to hide the loop's line behind the words, then a thin tint of the
  // accent over it.
  ctx.fillStyle = colour.surface;
  ctx.fill();
  ctx.fillStyle = colour.accent;
  ctx.globalAlpha = 0.15;
  ctx.fill();
  ctx.globalAlpha = 1;
  ctx.textAlign = "center";
  ctx.textBaseline = "middle";
  ctx.fillText(words, middle, LOOP_Y + 0.5);
}
