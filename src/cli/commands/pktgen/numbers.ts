import { ENDLESS } from "../../../core/shared/generatorframe.ts";
import { decimalOf, die, type Options } from "../../args.ts";

/** The engine counts gaps and frames in 32 bits. */
export const MOST = ENDLESS;

/** The number of an option, with decimals or without; the given one when the option is absent. */
export function numberIn(opts: Options, name: string, otherwise: number): number {
  if (!opts.has(name)) return otherwise;
  const number = decimalOf(opts.get(name)) ?? -1;
  return number >= 0 ? number : die(`--${name} takes a number of 0 or more`);
}
