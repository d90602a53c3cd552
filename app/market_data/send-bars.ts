import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { setImmediate as yieldToEventLoop } from 'node:timers/promises';
import type { Response } from 'express';
import type { MarketBar } from '../shared/market-bars';

/** Serializing this many takes a few milliseconds. */
const BARS_PER_CHUNK = 2000;

async function* writeJson({ data, ...rest }: { data: MarketBar[] }): AsyncGenerator<string> {
  yield `${JSON.stringify(rest).slice(0, -1)},"data":[`;
  for (let start = 0; start < data.length; start += BARS_PER_CHUNK) {
    const bars = JSON.stringify(data.slice(start, start + BARS_PER_CHUNK)).slice(1, -1);
    yield start === 0 ? bars : `,${bars}`;
    await yieldToEventLoop();
  }
  yield ']}';
}

/**
 * Streams a record with its bars as JSON. A year of 1-minute bars has 100,000 of them; serialized
 * at once, they would delay live prices. Rejects when the client disconnects.
 */
export async function sendBars(
  reply: Response,
  record: { success: boolean; data: MarketBar[] },
): Promise<void> {
  reply.type('json');
  await pipeline(Readable.from(writeJson(record)), reply);
}
