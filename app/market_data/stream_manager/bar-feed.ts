import type { EventChannel } from '../../platform/event-channel';
import { createLogger } from '../../platform/logger';
import { errorMessage } from '../../shared/errors';
import type { ServerToPageEvents } from '../../shared/event-channel';
import type { LiveBarEvent, LiveTickEvent } from '../../shared/live-bars';
import type { BarAggregatorEvent, MarketBar } from '../../shared/market-bars';
import { RealtimeBarAggregator } from '../bar-aggregator';
import type { EmitIntervals } from './config';
import { Throttle } from './throttle';

const logger = createLogger('MarketDataStreamManager');

type LiveEvents = Pick<ServerToPageEvents, 'live-bar' | 'live-tick' | 'live-bar-status'>;

export interface Listener {
  onBar: (event: LiveBarEvent) => void;
}

export interface BarFeedOptions {
  io: Pick<EventChannel, 'to'>;
  intervals: EmitIntervals;
}

/** The live bars of one symbol in one bar size, for all who subscribed to them. */
export class BarFeed {
  /** The ids of the pages' connections, and how often each has subscribed. */
  readonly connections = new Map<string, number>();
  /** Inside the server. */
  readonly listeners = new Set<Listener>();
  private readonly aggregator: RealtimeBarAggregator;
  private readonly ticks: Throttle<LiveTickEvent>;
  private readonly partialBars: Throttle<LiveBarEvent>;
  /** Start of the bar under construction. */
  private formingSince = '';
  private isSourceNew = false;

  constructor(
    symbol: string,
    readonly barSize: string,
    private readonly options: BarFeedOptions,
  ) {
    const { tickMs, partialBarMs } = options.intervals;
    this.aggregator = new RealtimeBarAggregator(symbol, barSize);
    this.ticks = new Throttle(tickMs, (event) => this.send('live-tick', event));
    this.partialBars = new Throttle(partialBarMs, (event) => this.send('live-bar', event));
  }

  get isWanted(): boolean {
    return this.connections.size > 0 || this.listeners.size > 0;
  }

  /** To the pages, at once. */
  send<Name extends keyof LiveEvents>(name: Name, event: Parameters<LiveEvents[Name]>[0]): void {
    // Sent to nobody in particular, it would reach every page.
    if (this.connections.size === 0) return;
    const pages = this.options.io.to([...this.connections.keys()]);
    (pages.emit as (name: Name, event: unknown) => void)(name, event);
  }

  sendTick(event: LiveTickEvent): void {
    if (this.connections.size > 0) this.ticks.push(event);
  }

  /** A bar that is still forming may wait for the next one; a final one never does. */
  sendBar(event: LiveBarEvent, mayWait: boolean): void {
    if (mayWait && !event.isFinal) {
      if (this.connections.size > 0) this.partialBars.push(event);
    } else {
      this.partialBars.reset();
      this.send('live-bar', event);
    }
    for (const listener of this.listeners) {
      try {
        listener.onBar(event);
      } catch (error) {
        logger.warn('Internal live-bar listener failed:', errorMessage(error, 'unknown reason'));
      }
    }
  }

  /** Adds a short bar. The answer holds the bar that it finished, if any, before the current one. */
  build(bar: MarketBar): BarAggregatorEvent[] {
    // Another source may begin with what was told before, and a finished bar isn't told again.
    if (this.isSourceNew && bar.date < this.formingSince) return [];
    this.isSourceNew = false;
    const events = this.aggregator.process(bar);
    this.formingSince = events.at(-1)?.bar.date ?? this.formingSince;
    return events;
  }

  /** What comes next is from another source. The bar under construction goes on. */
  changeSource(): void {
    this.isSourceNew = true;
    this.dropWaiting();
  }

  /** Nobody is told anything any more. */
  close(): void {
    this.connections.clear();
    this.listeners.clear();
    this.dropWaiting();
  }

  private dropWaiting(): void {
    this.ticks.reset();
    this.partialBars.reset();
  }
}
