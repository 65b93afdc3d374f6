/** Answers closer to each other, as a page gets when it is opened, tell no rate. */
const LEAST_MS = 900;

/** What a unit's generator has sent, and how fast, from one answer to a later one. */
export class Engine {
  running = false;
  sent = 0;
  /** Packets a second; null until two answers of one run have come. */
  rate: number | null = null;
  /** Where the next rate is counted from. */
  private from: { readonly sent: number; readonly at: number } | null = null;

  /** `now` is in milliseconds. */
  take({ running, sent }: { running: boolean; sent: number }, now: number): void {
    const from = running && this.running && sent >= this.sent ? this.from : null;
    this.running = running;
    this.sent = sent;
    if (from && now - from.at < LEAST_MS) return;
    this.rate = from && ((sent - from.sent) * 1000) / (now - from.at);
    this.from = { sent, at: now };
  }
}
