import { apiOrigin } from '../api/api-origin';
import { buildResponseError, extractServerErrorText } from '../api/error-texts';
import { readPieces } from './read-stream';
import { throwConnectionError } from './stream-failure';

const dataPrefix = 'data: ';

type ErrorEvent<Event> = Extract<Event, { type: 'error' }>;
type DoneEvent<Event> = Extract<Event, { type: 'done' }>;

export interface AnswerStream<Event, Result> {
  path: string;
  /** The prefix of error messages, such as `Stock analysis`. */
  title: string;
  createError: (event: ErrorEvent<Event>) => Error;
  /** Returns null when the final event holds no result. */
  readResult: (event: DoneEvent<Event>) => Result | null;
}

export interface AnswerStreamCall<Event> {
  request: object;
  /** Receives progress events: the agent's activity and text deltas. */
  onEvent: (event: Event) => void;
  signal?: AbortSignal;
}

function parseEvent(line: string, invalidText: string): unknown {
  const text = line.slice(dataPrefix.length).trim();
  try {
    return JSON.parse(text);
  } catch {
    throw new Error(extractServerErrorText(text, invalidText));
  }
}

/** Requests a streamed answer and reads it to the end. Returns null if it ends without a result. */
export async function followAnswer<Event extends { type: string }, Result>(
  { path, title, createError, readResult }: AnswerStream<Event, Result>,
  { request, onEvent, signal }: AnswerStreamCall<Event>,
): Promise<Result | null> {
  const response = await fetch(`${apiOrigin}${path}`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify(request),
    signal,
  }).catch(throwConnectionError);
  if (!response.ok) throw await buildResponseError(response, `${title} stream failed`);
  if (!response.headers.get('Content-Type')?.toLowerCase().includes('text/event-stream')) {
    throw await buildResponseError(response, `${title} stream returned an unexpected response`);
  }

  let result: Result | null = null;
  const invalidText = `Invalid ${title.toLowerCase()} stream event`;
  for await (const line of readPieces(response, /\n/)) {
    if (!line.startsWith(dataPrefix)) continue;
    const event = parseEvent(line, invalidText) as Event;
    if (event.type === 'error') throw createError(event as ErrorEvent<Event>);
    const answer = event.type === 'done' ? readResult(event as DoneEvent<Event>) : null;
    if (answer) result = answer;
    else onEvent(event);
  }
  return result;
}
