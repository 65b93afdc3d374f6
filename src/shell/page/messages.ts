/** What the shell and its code in the page say to each other: the one file here that both run. */

import type { FileFilter } from "../filefilter.ts";

/** The made-up origin of the page: nothing on the network has this name. */
export const ORIGIN = "https://window.invalid";

/** From the page: a call; an empty text when the page can be spoken to. */
export interface PortCall {
  readonly call: number;
  readonly method: string;
  readonly payload?: unknown;
}

/** To the page. Byte buffers in an answer cross as the records that `bytesrecord.ts` makes of them. */
export type PortMessage =
  | PortAnswer
  | { readonly call: number; readonly failure: string }
  | { readonly push: string; readonly payload: unknown };

export interface PortAnswer {
  readonly call: number;
  readonly answer: unknown;
  readonly rest?: RestOfAnswer;
}

/** The rows of a long list, which is empty in the answer: they are fetched until none come. */
export interface RestOfAnswer {
  readonly address: string;
  /** The list's field; without it the answer is the list. */
  readonly field?: string;
}

/** None after the last. */
export type MoreRows = readonly unknown[] | { readonly failure: string };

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
  /** Where the dialog starts. */
  readonly folder: string;
  readonly locale: string;
}
