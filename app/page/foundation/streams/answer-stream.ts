import { apiOrigin } from '../api/api-origin';
import { buildResponseError, extractServerErrorText } from '../api/error-texts';
import { readPieces } from './read-stream';

const dataPrefix = 'data: ';

type ErrorEvent<Event> = Extract<Event, { type: 'error' }>;
type DoneEvent<Event> = Extract<Event, { type: 'done' }>;

export interface AnswerStream<Event, Result> {
  path: string;
  /** Begins the error texts: `Stock analysis`. */
  title: string;
  createError: (event: ErrorEvent<Event>) => Error;
  /** Null for an end without the answer. */
  readResult: (event: DoneEvent<Event>) => Result | null;
}

export interface AnswerStreamCall<Event> {
  request: object;
  /** Everything but the answer itself: what the agent does, and its words as they come. */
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

/** Asks for a long answer and follows it to its end. Null when it ended without one. */
export async function followAnswer<Event extends { type: string }, Result>(
  { path, title, createError, readResult }: AnswerStream<Event, Result>,
  { request, onEvent, signal }: AnswerStreamCall<Event>,
): Promise<Result | null> {
  const response = await fetch(`${apiOrigin}${path}`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify(request),
    signal,
  });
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
