/** Lets a value through at once, and then one an interval: the newest that came. */
export class Throttle<Value> {
  private sentAt = -Infinity;
  private waiting: Value | null = null;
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
    this.waiting = value;
    this.timer ??= setTimeout(() => {
      this.timer = null;
      if (this.waiting !== null) this.sendNow(this.waiting);
    }, Math.ceil(waitMs)).unref();
  }

  /** Drops what waits. The next value goes out at once. */
  reset(): void {
    if (this.timer) clearTimeout(this.timer);
    this.timer = null;
    this.waiting = null;
    this.sentAt = -Infinity;
  }

  private sendNow(value: Value): void {
    this.waiting = null;
    this.sentAt = performance.now();
    this.send(value);
  }
}
