/** The one clock of a day. Time moves only in `runUntil` and `jumpTo`, never by itself. */

interface Timer {
  at: number;
  /** Timers of the same moment run in the order in which they were set. */
  order: number;
  periodMs: number | null;
  run: () => void;
}

/** The globals that tell or wait for the time. A program stops when its timers are stopped. */
export type ClockGlobals = ReturnType<DayClock['createGlobals']>;

const realSetImmediate = setImmediate;

export class DayClock {
  private timers: Timer[] = [];
  private order = 0;
  /** Work that the programs have put off to the next turn of the event loop. */
  private immediates = 0;

  constructor(public now: number) {}

  /** Waits until nothing is under way any more that doesn't wait for a timer. */
  async settle(): Promise<void> {
    do await new Promise((resolve) => realSetImmediate(resolve));
    while (this.immediates > 0);
  }

  /** Runs what becomes due until then, each timer after the work of the last one has ended. */
  async runUntil(time: number): Promise<void> {
    await this.settle();
    for (let timer = this.findNext(time); timer; timer = this.findNext(time)) {
      this.now = Math.max(this.now, timer.at);
      if (timer.periodMs === null) this.remove(timer);
      else Object.assign(timer, { at: this.now + timer.periodMs, order: (this.order += 1) });
      timer.run();
      await this.settle();
    }
    this.now = Math.max(this.now, time);
  }

  /** The computer sleeps: what was due meanwhile runs late, after it has woken up. */
  jumpTo(time: number): void {
    this.now = Math.max(this.now, time);
  }

  /** Calls back once, after the delay. Returns the function that cancels it. */
  after(delayMs: number, run: () => void): () => void {
    const timer = this.add(delayMs, null, run);
    return () => this.remove(timer);
  }

  private findNext(latest: number): Timer | null {
    let next: Timer | null = null;
    for (const timer of this.timers) {
      if (timer.at > latest) continue;
      if (!next || timer.at < next.at || (timer.at === next.at && timer.order < next.order))
        next = timer;
    }
    return next;
  }

  private add(delayMs: number, periodMs: number | null, run: () => void): Timer {
    const timer = { at: this.now + delayMs, order: (this.order += 1), periodMs, run };
    this.timers.push(timer);
    return timer;
  }

  private remove(timer: Timer): void {
    const index = this.timers.indexOf(timer);
    if (index >= 0) this.timers.splice(index, 1);
  }

  /** The clock as one program sees it. After `stop`, nothing of the program runs any more. */
  createGlobals() {
    const own = new Set<Timer>();
    let isStopped = false;

    const set =
      (isRepeated: boolean) =>
      (run: Callback, delayMs?: number, ...given: unknown[]) => {
        const delay = Math.max(isRepeated ? 1 : 0, Number(delayMs) || 0);
        const timer = this.add(delay, isRepeated ? delay : null, () => {
          if (!isRepeated) own.delete(timer);
          run(...given);
        });
        if (isStopped) this.remove(timer);
        else own.add(timer);
        return Object.assign(timer, { ref: () => timer, unref: () => timer });
      };
    const clear = (timer?: unknown) => {
      own.delete(timer as Timer);
      this.remove(timer as Timer);
    };
    const startedAt = this.now;
    return {
      Date: createDate(() => this.now),
      performance: { now: () => this.now - startedAt, timeOrigin: startedAt },
      setTimeout: set(false),
      setInterval: set(true),
      clearTimeout: clear,
      clearInterval: clear,
      setImmediate: (run: Callback, ...given: unknown[]) => {
        this.immediates += 1;
        realSetImmediate(() => {
          this.immediates -= 1;
          if (!isStopped) run(...given);
        });
      },
      stop(): void {
        isStopped = true;
        own.forEach(clear);
      },
    };
  }
}

type Callback = (...given: unknown[]) => void;

/** `Date` with another present. Its objects are ordinary dates. */
function createDate(now: () => number): DateConstructor {
  function ClockDate(...given: []) {
    const date = given.length > 0 ? new Date(...given) : new Date(now());
    return new.target ? date : date.toString();
  }
  ClockDate.prototype = Date.prototype;
  return Object.assign(ClockDate, { now, parse: Date.parse, UTC: Date.UTC }) as never;
}
