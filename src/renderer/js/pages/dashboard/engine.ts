/** What a unit's generator has sent, and how fast, from one answer to the next. */
export class Engine {
  running = false;
  sent = 0;
  /** Packets a second; null until two answers of one run have come. */
  rate: number | null = null;
  private answeredAt: number | null = null;

  /** `now` is in milliseconds. */
  take({ running, sent }: { running: boolean; sent: number }, now: number): void {
    const ms = this.answeredAt === null ? 0 : now - this.answeredAt;
    const sameRun = running && this.running && sent >= this.sent;
    this.rate = sameRun && ms > 0 ? ((sent - this.sent) * 1000) / ms : null;
    this.running = running;
    this.sent = sent;
    this.answeredAt = now;
  }
}
