/** What the shell and its code in the page say to each other: the one file here that both run. */

import type { FileFilter } from "../filefilter.ts";

/** The made-up origin of the page: nothing on the network has this name. */
export const ORIGIN = "https://window.invalid";

/** What a byte buffer crosses as: a record with this one field, holding base64 text. */
export const BYTES = "__b64";

/** From the page: a call; an empty text when the page can be spoken to. */
export interface PortCall {
  readonly call: number;
  readonly method: string;
  readonly payload?: unknown;
}

/** To the page. */
export type PortMessage =
  | { readonly call: number; readonly answer: unknown }
  | { readonly call: number; readonly failure: string }
  | { readonly push: string; readonly payload: unknown };

export interface Place {
  readonly name: string;
  readonly path: string;
}

export interface Entry extends Place {
  readonly isFolder: boolean;
  readonly size: number;
  /** ms since the epoch. */
  readonly modified: number;
}

export interface Listing {
  readonly folder: string;
  readonly trail: readonly Place[];
  readonly places: readonly Place[];
  readonly entries: readonly Entry[];
}

/** What a typed name stands for. */
export interface Target extends Place {
  readonly kind: "folder" | "file" | "nothing";
  readonly folder: string;
}

export interface FileDialogRequest {
  readonly id: number;
  readonly kind: "open" | "save" | "folder";
  readonly title: string;
  /** The word on the button. */
  readonly confirm: string;
  readonly several: boolean;
  /** The name proposed to save under. */
  readonly name: string;
  readonly filters: readonly FileFilter[];
  readonly listing: Listing;
  readonly locale: string;
}
