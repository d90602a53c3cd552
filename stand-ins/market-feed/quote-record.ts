import type { Instrument } from './instruments';
import type { Quote } from './market';

const marketHours = { pre: 0, regular: 1, post: 2 };
const quoteTypes = { stock: 8, fund: 20, crypto: 41, index: 9, future: 18 };

const wireTypes = { text: 2, float: 5, zigzag: 0, enum: 0 };

type Field = [number: number, value: string | number, kind: keyof typeof wireTypes];

/** Larger than any quote, and reused for each. */
const scratch = Buffer.alloc(512);

function writeVarint(value: number, position: number): number {
  let [rest, end] = [value, position];
  // Bitwise operators would truncate volumes and times to 32 bits.
  for (; rest > 127; rest = Math.floor(rest / 128)) scratch[end++] = (rest % 128) + 128;
  scratch[end++] = rest;
  return end;
}

function writeField([number, value, kind]: Field, position: number): number {
  // Zero values are omitted.
  if (!value) return position;
  const start = writeVarint(number * 8 + wireTypes[kind], position);
  if (typeof value === 'string') {
    const length = Buffer.byteLength(value);
    const textStart = writeVarint(length, start);
    return textStart + scratch.write(value, textStart);
  }
  if (kind === 'float') return scratch.writeFloatLE(value, start);
  // Only changes can be negative, and they are floats.
  return writeVarint(kind === 'zigzag' ? value * 2 : value, start);
}

/** A quote in the stream's format: a base64 protobuf message. */
export function encodeQuote({ symbol, kind }: Instrument, quote: Quote): string {
  const { trade, session, previousClose, changeBase } = quote;
  // After hours, the change is relative to the session's close.
  const base = trade.phase === 'post' && session ? session.close : changeBase;
  const fields: Field[] = [
    [1, symbol, 'text'],
    [2, trade.price, 'float'],
    [3, trade.at, 'zigzag'],
    [4, 'USD', 'text'],
    [5, kind === 'crypto' ? 'CCC' : 'NMS', 'text'],
    [6, quoteTypes[kind], 'enum'],
    [7, marketHours[trade.phase], 'enum'],
    [8, (trade.price / base - 1) * 100, 'float'],
    [9, quote.dayVolume, 'zigzag'],
    [10, session?.high ?? 0, 'float'],
    [11, session?.low ?? 0, 'float'],
    [12, trade.price - base, 'float'],
    [15, session?.open ?? 0, 'float'],
    [22, trade.size, 'zigzag'],
    [23, quote.bid, 'float'],
    [25, quote.ask, 'float'],
    // The stream names no previous close of shares, only the change since then.
    [46, trade.price - previousClose, 'float'],
    [47, (trade.price / previousClose - 1) * 100, 'float'],
  ];
  let length = 0;
  for (const field of fields) length = writeField(field, length);
  return scratch.toString('base64', 0, length);
}
