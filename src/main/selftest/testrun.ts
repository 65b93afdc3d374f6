import type { Check } from "../../core/shared/selftest.ts";

/** What one test finds out. It reports everything that is wrong, not only the first thing. */
export class TestRun {
  readonly checks: Check[] = [];
  readonly notes: Record<string, string> = {};
  /** Why the test did not run. */
  skipped: string | null = null;
  /** What the test measured, in one line. */
  result = "";

  get failed(): boolean {
    return this.checks.some(({ ok }) => !ok);
  }

  /** Answers whether it is ok, for a test that cannot go on without. */
  check(name: string, ok: boolean, detail: string | number = ""): boolean {
    this.checks.push({ name, ok, detail: String(detail) });
    return ok;
  }

  /** The same with what is wrong when it is not ok, and not true otherwise. */
  checkOr(name: string, ok: boolean, fault: string): boolean {
    return this.check(name, ok, ok ? "" : fault);
  }

  /** A name noted again keeps its place. */
  note(name: string, value: string | number): void {
    this.notes[name] = String(value);
  }

  headline(text: string): void {
    this.result = text;
  }

  skip(why: string): void {
    this.skipped = why;
  }
}
