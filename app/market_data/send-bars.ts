import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { setImmediate as letOthersRun } from 'node:timers/promises';
import type { Response } from 'express';
import type { MarketBar } from '../shared/market-bars';

/** Writing them takes a few milliseconds. */
const BARS_AT_ONCE = 2000;

async function* writeJson({ data, ...rest }: { data: MarketBar[] }): AsyncGenerator<string> {
  yield `${JSON.stringify(rest).slice(0, -1)},"data":[`;
  for (let start = 0; start < data.length; start += BARS_AT_ONCE) {
    const bars = JSON.stringify(data.slice(start, start + BARS_AT_ONCE)).slice(1, -1);
    yield start === 0 ? bars : `,${bars}`;
    await letOthersRun();
  }
  yield ']}';
}

/**
 * Answers a record with bars as JSON. A year of minutes has 100,000 of them: written at once they
 * would hold up the live prices. Fails when the client goes away.
 */
export async function sendBars(
  reply: Response,
  record: { success: boolean; data: MarketBar[] },
): Promise<void> {
  reply.type('json');
  await pipeline(Readable.from(writeJson(record)), reply);
}
