/** The self test's records, as its run sends them to whoever follows it. */

/** What a run is started with. */
export interface SelfTestOptions {
  /** Adds the sustained run at the end. */
  readonly longRun?: boolean;
  readonly longRunMinutes?: number;
  /** The ids of the tests to run; none for all. */
  readonly only?: readonly string[];
}

export interface Check {
  readonly name: string;
  readonly ok: boolean;
  /** Empty when there is nothing to say. */
  readonly detail: string;
}

export type Verdict = "pass" | "fail" | "skip";

/** How one test ended. */
export interface TestEnd {
  readonly phase: "test";
  readonly id: string;
  readonly state: Verdict;
  readonly ms: number;
  readonly checks: readonly Check[];
  /** What the test measured, by name, in the order it was found out. */
  readonly notes: Readonly<Record<string, string>>;
  /** Why the test did not run. */
  readonly skipped: string | null;
  readonly error: string | null;
  /** One line on what the test measured; empty when it came to nothing. */
  readonly result: string;
}

/** The last message of a run. */
export interface RunEnd {
  readonly phase: "done";
  readonly pass: number;
  readonly fail: number;
  readonly skip: number;
  readonly ms: number;
  readonly cancelled: boolean;
  /** The port speeds that a 10 Gb/s unit was left at. */
  readonly restoredTo: string | null;
  /** Whether the unit has back what was set aside; the log names what it refused. */
  readonly isRestored?: boolean;
  /** The run broke off or never began: whatever the counts say, the unit was not proven. */
  readonly error?: string;
}

/** None of the chosen tests is one of the unit's: it was not touched. */
export class LacksTests extends Error {
  /** As in "this unit has no …". */
  readonly noun: string;

  constructor(ids: readonly string[]) {
    const noun = `test ${ids.map((id) => `"${id}"`).join(" or ")}`;
    super(`this unit has no ${noun}`);
    this.noun = noun;
  }
}

export type SelfTestMessage =
  | { readonly phase: "plan"; readonly tests: readonly { id: string; name: string }[] }
  | { readonly phase: "test"; readonly id: string; readonly state: "running" }
  | TestEnd
  | { readonly phase: "log"; readonly line: string; readonly warning?: true }
  | { readonly phase: "progress"; readonly id: string; readonly text: string }
  | RunEnd;
