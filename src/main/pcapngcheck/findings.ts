const KEPT = 20;

/** What is wrong with a stream: everything counted, the first of it in words. */
export class Findings {
  errors = 0;
  readonly problems: string[] = [];

  fail(text: string): void {
    this.errors++;
    if (this.problems.length < KEPT) this.problems.push(text);
  }
}
