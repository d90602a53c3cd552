/** A page that subscribes to many symbols and counts what it receives. */
import { hrtime } from 'node:process';
import { io, type Socket } from 'socket.io-client';
import { takeLiveMessages } from '../../app/page/foundation/api/take-live-messages';
import type { PageToServerEvents, ServerToPageEvents } from '../../app/shared/event-channel';

export interface PageTask {
  address: string;
  symbols: string[];
  barSize: string;
  barSeconds: number;
  /** Its bars contain their sending time in `bid`. */
  probe: string;
}

/**
 * The number of events includes ticks, open and closed bars, and the probe's bars; finalBars
 * leaves the probe out.
 */
export interface PageReport {
  events: number;
  finalBars: number;
  /** Closed bars that arrived twice or out of order. */
  wrong: string[];
  /** Missing intervals between two closed bars. */
  missing: string[];
  /** Latencies in milliseconds, sorted. */
  delays: number[];
}

function follow({ address, symbols, barSize, barSeconds, probe }: PageTask): void {
  const page: Socket<ServerToPageEvents, PageToServerEvents> = io(address, {
    transports: ['websocket'],
  });
  takeLiveMessages(page);
  // Kept outside the report, so an order to begin doesn't clear it and a gap across that moment is
  // still found.
  const last = new Map<string, number>();
  let report: PageReport;
  const begin = () => {
    report = { events: 0, finalBars: 0, wrong: [], missing: [], delays: [] };
  };
  // A report must exist before the first event arrives, even though the counts start anew at the
  // order to begin.
  begin();

  page.on('live-tick', () => void (report.events += 1));
  page.on('live-bar', ({ symbol, bar, isFinal }) => {
    report.events += 1;
    if (symbol === probe) {
      // The monotonic clock in milliseconds, less the sending time in the bar. The two can be
      // compared only because sender and page run on the same computer.
      if (!isFinal) report.delays.push(Number(hrtime.bigint()) / 1e6 - (bar.bid ?? 0));
      return;
    }
    if (!isFinal) return;
    report.finalBars += 1;
    const startsAt = Date.parse(bar.date) / 1000;
    // With bars of 60 s and the last one at 36000, 36060 is expected. A second 36000 is wrong;
    // 36180 adds one entry to missing, though two bars are absent. A symbol's first bar expects
    // itself, so it is neither.
    const expected = (last.get(symbol) ?? startsAt - barSeconds) + barSeconds;
    if (startsAt < expected) report.wrong.push(`${symbol} ${bar.date}`);
    else if (startsAt > expected) report.missing.push(`${symbol} before ${bar.date}`);
    last.set(symbol, startsAt);
  });
  // Also runs after a reconnection, which subscribes to all symbols again.
  page.on('connect', () => {
    for (const symbol of [...symbols, probe]) {
      page.emit('subscribe-live-bars', { symbol, barSize }, (answer) => {
        // Nothing catches this, so a refused subscription ends the page's process.
        if (!answer.success) throw new Error(`${symbol}: ${answer.error}`);
      });
    }
  });

  process.on('message', (order: 'begin' | 'report') => {
    if (order === 'begin') return begin();
    // Sorted as numbers, since the receiver picks percentiles by position.
    report.delays.sort((a, b) => a - b);
    process.send!(report);
  });
}

// Only the first message is the task. The listener that follow adds takes the orders after it.
process.once('message', follow);
process.once('disconnect', () => process.exit(0));
