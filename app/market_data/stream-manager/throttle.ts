/** Sends the first value immediately, and then only the newest one per interval. */
export class Throttle<Value> {
  private sentAt = -Infinity;
  private pending: Value | null = null;
  private timer: NodeJS.Timeout | null = null;

  constructor(
    private readonly intervalMs: number,
    private readonly send: (value: Value) => void,
  ) {}

  push(value: Value): void {
    const waitMs = this.sentAt + this.intervalMs - performance.now();
    if (!this.timer && waitMs <= 0) {
      this.sendNow(value);
      return;
    }
    this.pending = value;
    this.timer ??= setTimeout(() => {
      this.timer = null;
      if (this.pending !== null) this.sendNow(this.pending);
    }, Math.ceil(waitMs)).unref();
  }

  /** Drops the pending value. The next one is sent immediately. */
  reset(): void {
    if (this.timer) clearTimeout(this.timer);
    this.timer = null;
    this.pending = null;
    this.sentAt = -Infinity;
  }

  private sendNow(value: Value): void {
    this.pending = null;
    this.sentAt = performance.now();
    this.send(value);
  }
}
