/*
 * Tests the streams from the outside: `fetch` is stubbed with a reply made of chosen byte chunks,
 * and the assertions look at results, handler calls and errors. The copilot and stock analysis
 * cases share the reading in `followAnswer`, so each covers a different part of it. The briefing
 * cases cover named events, the end of the job and unsubscribing.
 */
import { afterEach, describe, expect, it, vi } from 'vitest';
import {
  CopilotStreamError,
  streamStockAnalysis,
  streamWatchlistCopilotMessage,
  subscribeResearchBriefingStream,
} from './index';

/** Stubs the next reply with these chunks. */
function answerWith(chunks: Uint8Array[], contentType = 'text/event-stream', status = 200) {
  // All chunks are queued and the body closed at once, so a test sees the end of the stream
  // without waiting for a server.
  const body = new ReadableStream<Uint8Array>({
    start(controller) {
      chunks.forEach((chunk) => controller.enqueue(chunk));
      controller.close();
    },
  });
  const reply = new Response(body, { status, headers: { 'Content-Type': contentType } });
  // Every call of this stub gets the same response, whose body can be read once, so a test needs a
  // new stub for each request.
  vi.stubGlobal('fetch', vi.fn().mockResolvedValue(reply));
}

const encode = (text: string) => new TextEncoder().encode(text);
/**
 * The second line break leaves an empty line, which `followAnswer` skips because it lacks the data
 * prefix.
 */
const line = (event: object) => `data: ${JSON.stringify(event)}\n\n`;
const context = {};

afterEach(() => void vi.unstubAllGlobals());

describe('streamed copilot reply', () => {
  const ask = (onEvent: (event: object) => void = () => undefined) =>
    streamWatchlistCopilotMessage({ message: 'שלום', context }, onEvent);

  it('is parsed correctly wherever the network splits it', async () => {
    const delta = { type: 'assistant_delta', content: 'שער 187 € 📈' };
    const done = { type: 'done', assistantMessage: '📈 עולה' };
    const bytes = encode(line(delta) + line(done));
    // A Hebrew letter takes two bytes in UTF-8, the euro sign three and the emoji four, so the
    // small sizes cut through characters as well as lines.
    for (const size of [1, 2, 3, 7]) {
      const count = Math.ceil(bytes.length / size);
      answerWith(Array.from({ length: count }, (_, i) => bytes.slice(i * size, (i + 1) * size)));
      const events: object[] = [];
      const answer = await ask((event) => events.push(event));
      // The final event is missing here because it gave a result, and such an event isn't passed
      // to `onEvent`.
      expect(events).toEqual([delta]);
      expect(answer).toMatchObject({
        success: true,
        assistantMessage: '📈 עולה',
        toolCalls: [],
        toolResults: [],
        alertDraft: null,
        generatedAt: expect.stringMatching(/Z$/) as string,
      });
    }
  });

  it('is null when the stream ends without a final event', async () => {
    // The last line has no line break, so `readPieces` drops it and the cut JSON is never parsed.
    answerWith([encode(`${line({ type: 'status', content: 'Thinking' })}data: {"type":"do`)]);
    expect(await ask()).toBeNull();
  });

  it('rejects with the agent’s error', async () => {
    const missing = { message: 'No such tool.', code: 'agent_not_installed', agent: 'codex' };
    answerWith([encode(line({ type: 'error', ...missing }))]);
    const failure = await ask().catch((error: unknown) => error);
    expect(failure).toBeInstanceOf(CopilotStreamError);
    expect(failure).toMatchObject(missing);
  });

  // The first two bodies fail while an event is parsed: text that isn't JSON becomes the message,
  // and an empty event gets the fallback. The third has a good status but the wrong content type.
  // The fourth fails on its status, which is checked before the content type.
  it.each([
    ['data: gateway lost\n', 'text/event-stream', 200, 'gateway lost'],
    ['data: \n', 'text/event-stream', 200, 'Invalid stock analysis stream event'],
    [
      '{"success":false,"error":"No symbol."}',
      'application/json',
      200,
      'Stock analysis stream returned an unexpected response: 200 - No symbol.',
    ],
    ['{"error":"Busy."}', 'application/json', 503, 'Stock analysis stream failed: 503 - Busy.'],
  ])('rejects for the body %j', async (body, contentType, status, message) => {
    answerWith([encode(body)], contentType, status);
    const analysis = streamStockAnalysis({ symbol: 'AAPL', context }, () => undefined);
    await expect(analysis).rejects.toThrow(message);
  });
});

describe('research briefing stream', () => {
  const handlers = { onUpdate: vi.fn(), onEnd: vi.fn(), onError: vi.fn() };
  // The handlers are shared by the tests of this block, so their recorded calls must be cleared
  // for the counts to hold.
  afterEach(() => Object.values(handlers).forEach((handler) => handler.mockReset()));

  it('calls onUpdate and onEnd, and skips malformed updates', async () => {
    const warn = vi.spyOn(console, 'warn').mockReturnValue();
    // The heartbeat has no data and is ignored. The first update spreads its JSON over two data
    // lines, which are joined by a line break before parsing. The broken one is logged and
    // skipped, and the update after the end event must not be delivered.
    const blocks = [
      ': heartbeat',
      'event: update\r\ndata: {"job":\r\ndata: {"id":"1"}}',
      'event: update\ndata: broken',
      'event: end\ndata: {"job":{"id":"2"}}',
      'event: update\ndata: {"job":{"id":"3"}}',
    ];
    // The last block needs its own blank line, since an unterminated rest is dropped.
    answerWith([encode(blocks.join('\n\n').replace(/\r\n\n/g, '\r\n\r\n') + '\n\n')]);
    subscribeResearchBriefingStream('a/b', handlers);
    await vi.waitFor(() => expect(handlers.onEnd).toHaveBeenCalledExactlyOnceWith({ id: '2' }));
    // The slash in the id must be escaped, or it would add a segment to the path.
    expect(fetch).toHaveBeenCalledWith(
      expect.stringMatching(/\/api\/ai\/research-briefing\/stream\/a%2Fb$/),
      expect.anything(),
    );
    // Gives a late update or error a chance to show up before the counts are checked.
    await new Promise((resolve) => setTimeout(resolve));
    expect(handlers.onUpdate).toHaveBeenCalledExactlyOnceWith({ id: '1' });
    expect(handlers.onError).not.toHaveBeenCalled();
    expect(warn).toHaveBeenCalledTimes(1);
  });

  it('calls onError when the body ends without an end event', async () => {
    // The update is complete, but the body closes without an end event, which counts as a lost
    // connection.
    answerWith([encode('event: update\ndata: {"job":{"id":"1"}}\n\n')]);
    subscribeResearchBriefingStream('1', handlers);
    await vi.waitFor(() => expect(handlers.onError).toHaveBeenCalledTimes(1));
    expect(handlers.onEnd).not.toHaveBeenCalled();
  });

  it('calls onError for an error status, but not after unsubscribing', async () => {
    const refuse = () => answerWith([encode('{"error":"job not found"}')], 'application/json', 404);
    refuse();
    subscribeResearchBriefingStream('1', handlers);
    await vi.waitFor(() => expect(handlers.onError).toHaveBeenCalledTimes(1));
    expect(handlers.onError).toHaveBeenCalledWith(
      new Error('Research briefing stream failed: 404 - job not found'),
    );
    refuse();
    // Unsubscribes before the reply is handled. The stub ignores the abort signal and still
    // answers 404, so the check of `signal.aborted` has to keep the error from the handler.
    subscribeResearchBriefingStream('1', handlers)();
    await new Promise((resolve) => setTimeout(resolve, 20));
    // The one call is that of the first subscription, as the mocks are reset between tests and not
    // within them.
    expect(handlers.onError).toHaveBeenCalledTimes(1);
  });
});
