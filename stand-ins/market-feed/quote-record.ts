import type { Instrument } from './instruments';
import type { Quote } from './market';

const marketHours = { pre: 0, regular: 1, post: 2 };
const quoteTypes = { stock: 8, fund: 20, crypto: 41 };

type Field = [number: number, value: string | number, kind: 'text' | 'float' | 'zigzag' | 'enum'];

function varint(value: bigint): number[] {
  const bytes: number[] = [];
  let rest = value;
  for (; rest > 127n; rest >>= 7n) bytes.push(Number(rest & 127n) | 128);
  return [...bytes, Number(rest)];
}

function encodeField([number, value, kind]: Field): number[] {
  // A field at its zero value is left out.
  if (!value) return [];
  const tag = (wireType: number) => varint(BigInt(number * 8 + wireType));
  if (kind === 'text') {
    const bytes = Buffer.from(String(value));
    return [...tag(2), ...varint(BigInt(bytes.length)), ...bytes];
  }
  if (kind === 'float') {
    const bytes = Buffer.alloc(4);
    bytes.writeFloatLE(Number(value));
    return [...tag(5), ...bytes];
  }
  const whole = BigInt(Math.round(Number(value)));
  return [
    ...tag(0),
    ...varint(kind === 'enum' ? whole : whole >= 0n ? whole * 2n : -whole * 2n - 1n),
  ];
}

/** A quote as the stream sends it: a protobuf record in base64. */
export function encodeQuote({ symbol, kind }: Instrument, quote: Quote): string {
  const { trade, session, previousClose } = quote;
  // After hours the change counts from the close of the session.
  const base = trade.phase === 'post' && session ? session.close : previousClose;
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
    [16, previousClose, 'float'],
    [22, trade.size, 'zigzag'],
    [23, quote.bid, 'float'],
    [25, quote.ask, 'float'],
  ];
  return Buffer.from(fields.flatMap(encodeField)).toString('base64');
}
