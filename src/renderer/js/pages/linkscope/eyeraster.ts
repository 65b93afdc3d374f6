/**
 * An eye's points drawn out to a picture's pixels. A million of them a second must be cheap: rows
 * first, then columns, with weights that are made once, and a colour is a look-up.
 */

import { colourTable, fieldOf } from "./eyecolours.ts";
import type { Eye } from "./records.ts";

/** What one value is made of: places along an axis, and how much each of them counts. */
type Mix = readonly (readonly [place: number, share: number])[];

/** For each of `pixels` along `cells` points: Catmull-Rom between the points' middles. */
function between(pixels: number, cells: number): Mix[] {
  const held = (place: number) => Math.min(cells - 1, Math.max(0, place));
  return Array.from({ length: pixels }, (_, i) => {
    const at = held(((i + 0.5) / pixels) * cells - 0.5);
    const cell = Math.floor(at);
    const t = at - cell;
    return [
      [held(cell - 1), (t * (-1 + t * (2 - t))) / 2],
      [cell, 1 + (t * t * (3 * t - 5)) / 2],
      [held(cell + 1), (t * (1 + t * (4 - 3 * t))) / 2],
      [held(cell + 2), (t * t * (t - 1)) / 2],
    ];
  });
}

/** For each of `rows`: a raised cosine over its neighbours, `radius` to either side. */
function blurred(rows: number, radius: number): Mix[] {
  return Array.from({ length: rows }, (_, row) =>
    Array.from({ length: 2 * radius + 1 }, (_, i) => {
      const away = i - radius;
      const place = Math.min(rows - 1, Math.max(0, row + away));
      return [place, Math.cos((Math.PI * away) / (2 * radius + 2)) ** 2 / (radius + 1)] as const;
    }),
  );
}

/** A line of values for each mix of the field's lines, which are `width` long. */
function mixLines(field: Float32Array, width: number, mixes: readonly Mix[]): Float32Array {
  const mixed = new Float32Array(mixes.length * width);
  for (const [line, mix] of mixes.entries()) {
    const to = line * width;
    for (const [place, share] of mix) {
      const from = place * width;
      for (let x = 0; x < width; x++) {
        mixed[to + x] = (mixed[to + x] as number) + share * (field[from + x] as number);
      }
    }
  }
  return mixed;
}

/** Columns as lines: a field of lines `width` long turned over. */
function turned(field: Float32Array, width: number): Float32Array {
  const height = field.length / width;
  return field.map((_, at) => field[(at % height) * width + Math.floor(at / height)] as number);
}

/** How many rows of an eye share what each of them counted, where they lie closer than columns. */
export function blurRadius({ cols, rows }: Eye, width: number, height: number): number {
  const aspect = (width * rows) / (height * cols);
  return Math.max(0, Math.min(12, Math.floor((aspect - 1) / 2)));
}

/** The eye as `width` by `height` places on the scale of colours; curves may leave it a little. */
export function drawnOut(
  values: Float32Array,
  eye: Eye,
  width: number,
  height: number,
): Float32Array {
  const { cols, rows } = eye;
  const blur = blurred(rows, blurRadius(eye, width, height));
  const columns = turned(mixLines(values, cols, blur), cols);
  const wide = turned(mixLines(columns, rows, between(width, cols)), rows);
  return mixLines(wide, width, between(height, rows));
}

/** Fills an image's pixels with the eye. */
export function rasterise(eye: Eye, { data, width, height }: ImageData): void {
  const { values, floorLog } = fieldOf(eye);
  const colours = colourTable(floorLog);
  const pixels = new Uint32Array(data.buffer);
  const places = drawnOut(values, eye, width, height);
  for (let i = 0; i < pixels.length; i++) {
    const place = Math.round((places[i] as number) * 255);
    pixels[i] = colours[Math.min(255, Math.max(0, place))] as number;
  }
}
