import {
  codedText,
  fillCodedText,
  isTextCode,
  type CodedText,
  type TextValue,
} from '../shared/coded-texts';
import { isRecord } from '../shared/value-readers';

/** The service's own texts are codes, with their values. All others are IB's words. */
interface ServiceText {
  text: string;
  values: Record<string, string | number | ServiceText>;
}

function readText({ text, values }: ServiceText): CodedText {
  if (!isTextCode(text)) return { text };
  const read = (value: string | number | ServiceText): TextValue =>
    typeof value === 'object' ? [readText(value)] : value;
  const entries = Object.entries(values).map(([name, value]) => [name, read(value)] as const);
  return fillCodedText(text, Object.fromEntries(entries));
}

/** Writes the error or the warnings of a reply in English, with what other languages need. */
export function readReply(reply: unknown): unknown {
  if (!isRecord(reply)) return reply;
  const { error, warnings } = reply as { error?: ServiceText; warnings?: ServiceText[] };
  // A part of a reading may have failed alone.
  if ('trades' in reply) return { ...reply, trades: readReply(reply['trades']) };
  if (warnings) return { ...reply, warnings: warnings.map(readText) };
  if (!error) return reply;
  const reason = readText(error);
  const isAway = reply['outcome'] !== 'refused' && reply['code'] === null && !reason.code;
  const { text, code, values } = isAway
    ? codedText('IB_UNREACHABLE', { reason: [reason] })
    : reason;
  return { ...reply, error: text, code, values, ibCode: reply['code'] };
}
