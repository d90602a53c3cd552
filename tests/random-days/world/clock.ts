/** The one clock of a day. Time moves only in `runUntil` and `sleepThrough`, never by itself. */

interface Timer {
  at: number;
  /** Timers of the same moment run in the order in which they were set. */
  order: number;
  periodMs: number | null;
  /** It runs elsewhere, also while the computer sleeps. */
  isOutside: boolean;
  /** The program that has set it. */
  owner?: object;
  run: () => void;
}

/** The globals that tell or wait for the time. A program stops when its timers are stopped. */
export type ClockGlobals = ReturnType<DayClock['createGlobals']>;

const realSetImmediate = setImmediate;

/** How often what repeats outside happens in a night. */
const NIGHT_PERIOD_MS = 60_000;

export class DayClock {
  private timers: Timer[] = [];
  private order = 0;
  private readonly sleeps: { from: number; until: number }[] = [];
  private minPeriodMs = 0;
  /** Work that the programs have put off to the next turn of the event loop. */
  private immediates = 0;
  private readonly held = new Set<Promise<unknown>>();

  constructor(public now: number) {}

  /** Waits until nothing is under way any more that doesn't wait for a timer. */
  async settle(): Promise<void> {
    do {
      if (this.held.size > 0) await Promise.all(this.held);
      await new Promise((resolve) => realSetImmediate(resolve));
    } while (this.immediates > 0 || this.held.size > 0);
  }

  /** Time stands still until this work has ended, which is done outside of the day. */
  hold(work: Promise<unknown>): void {
    this.held.add(work);
    void work.finally(() => this.held.delete(work));
  }

  /** Runs what becomes due until then, each timer after the work of the last one has ended. */
  async runUntil(time: number): Promise<void> {
    await this.settle();
    for (let timer = this.findNext(time); timer; timer = this.findNext(time)) {
      this.now = Math.max(this.now, this.dueAt(timer));
      if (timer.periodMs === null) this.remove(timer);
      else
        Object.assign(timer, {
          at: this.now + Math.max(timer.periodMs, this.minPeriodMs),
          order: (this.order += 1),
        });
      timer.run();
      await this.settle();
    }
    this.now = Math.max(this.now, time);
  }

  wait = (delayMs: number) => this.runUntil(this.now + delayMs);

  /** The computer sleeps. What is due there meanwhile runs late, after it has woken up. */
  sleepUntil(time: number): void {
    this.wake();
    this.sleeps.push({ from: this.now, until: time });
  }

  /** A night, after which the computer wakes up. */
  async sleepThrough(time: number): Promise<void> {
    this.sleepUntil(time);
    this.minPeriodMs = NIGHT_PERIOD_MS;
    await this.runUntil(time - NIGHT_PERIOD_MS);
    this.minPeriodMs = 0;
    await this.runUntil(time);
  }

  wake(): void {
    const sleep = this.sleeps.at(-1);
    if (sleep) sleep.until = Math.min(sleep.until, this.now);
  }

  /** How long the computer was awake between two moments. */
  countAwakeMs(start: number, end: number): number {
    return this.sleeps.reduce(
      (awake, { from, until }) => awake - Math.max(0, Math.min(until, end) - Math.max(from, start)),
      end - start,
    );
  }

  /**
   * Calls back once, after the delay, on the computer or outside. Returns the function that cancels
   * it.
   */
  after(delayMs: number, run: () => void, { isOutside = false } = {}): () => void {
    const timer = this.add(delayMs, { run, isOutside, periodMs: null });
    return () => this.remove(timer);
  }

  /** Calls back outside, again and again: by default, whenever a period of that length ends. */
  repeat(periodMs: number, run: () => void, delayMs = periodMs - (this.now % periodMs)): void {
    this.add(delayMs, { run, isOutside: true, periodMs });
  }

  private dueAt({ at, isOutside }: Timer): number {
    return isOutside ? at : Math.max(at, this.sleeps.at(-1)?.until ?? -Infinity);
  }

  private findNext(latest: number): Timer | null {
    let next: Timer | null = null;
    let nextAt = latest;
    for (const timer of this.timers) {
      const at = this.dueAt(timer);
      if (at > nextAt || (next && at === nextAt && timer.order > next.order)) continue;
      next = timer;
      nextAt = at;
    }
    return next;
  }

  private add(delayMs: number, what: Omit<Timer, 'at' | 'order'>): Timer {
    const timer = { ...what, at: this.now + delayMs, order: (this.order += 1) };
    this.timers.push(timer);
    return timer;
  }

  private remove(timer: Timer): void {
    const index = this.timers.indexOf(timer);
    if (index >= 0) this.timers.splice(index, 1);
  }

  /** The clock as one program sees it. After `stop`, nothing of the program runs any more. */
  createGlobals({ isOutside = false } = {}) {
    const owner = {};
    let isStopped = false;

    const set =
      (isRepeated: boolean) =>
      (run: Callback, delayMs?: number, ...given: unknown[]) => {
        const delay = Math.max(isRepeated ? 1 : 0, Number(delayMs) || 0);
        const timer = this.add(delay, {
          periodMs: isRepeated ? delay : null,
          isOutside,
          owner,
          run: () => run(...given),
        });
        if (isStopped) this.remove(timer);
        return Object.assign(timer, { ref: () => timer, unref: () => timer });
      };
    const clear = (timer?: unknown) => this.remove(timer as Timer);
    const startedAt = this.now;
    const setTimeout = set(false);
    return {
      AbortSignal: createAbortSignal(setTimeout),
      Date: createDate(() => this.now),
      performance: { now: () => this.now - startedAt, timeOrigin: startedAt },
      setTimeout,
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
      stop: () => {
        isStopped = true;
        this.timers = this.timers.filter((timer) => timer.owner !== owner);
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

/** `AbortSignal` whose timeouts follow the clock. */
function createAbortSignal(setTimeout: (run: Callback, delayMs: number) => unknown) {
  return {
    // Node keeps joined signals, and all that they refer to, for long.
    any: (signals: AbortSignal[]) =>
      signals.length === 1 ? signals[0]! : AbortSignal.any(signals),
    timeout(delayMs: number): AbortSignal {
      const controller = new AbortController();
      setTimeout(
        () => controller.abort(new DOMException('The operation timed out.', 'TimeoutError')),
        delayMs,
      );
      return controller.signal;
    },
  };
}
