import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { setImmediate as yieldToEventLoop } from 'node:timers/promises';
import type { Response } from 'express';

/** In characters. Writing them takes a few milliseconds. */
const PART_LENGTH = 250_000;

/** A record whose lists may be generated lazily while they are sent. */
export type WithLongLists<Record> = {
  [Name in keyof Record]: Record[Name] extends (infer Item)[] ? Iterable<Item> : Record[Name];
};

function* writeRecord(record: object): Generator<string> {
  let separator = '';
  yield '{';
  for (const [name, value] of Object.entries(record) as [string, unknown][]) {
    if (value === undefined) continue;
    yield `${separator}${JSON.stringify(name)}:`;
    separator = ',';
    if (typeof value === 'object' && value !== null && Symbol.iterator in value) {
      yield* writeList(value as Iterable<unknown>);
    } else {
      yield JSON.stringify(value);
    }
  }
  yield '}';
}

function* writeList(items: Iterable<unknown>): Generator<string> {
  let separator = '';
  yield '[';
  for (const item of items) {
    yield separator + JSON.stringify(item);
    separator = ',';
  }
  yield ']';
}

async function* inParts(texts: Iterable<string>): AsyncGenerator<string> {
  let part = '';
  for (const text of texts) {
    part += text;
    if (part.length < PART_LENGTH) continue;
    yield part;
    part = '';
    await yieldToEventLoop();
  }
  yield part;
}

/** Sends a record as JSON in chunks: serializing 100,000 items at once would block live prices. */
export async function sendLongJson(reply: Response, record: object): Promise<void> {
  reply.type('json');
  try {
    await pipeline(Readable.from(inParts(writeRecord(record))), reply);
  } catch (error) {
    const hasClientLeft = (error as NodeJS.ErrnoException).code === 'ERR_STREAM_PREMATURE_CLOSE';
    if (!hasClientLeft) throw error;
  }
}
