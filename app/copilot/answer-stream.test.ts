/*
 * Checks when `streamAnswer` sends heartbeats, using fake timers so that minutes pass at once. A
 * simulated agent reports progress and later sends text, while a fake reply records each heartbeat
 * under the second it was sent. The tests then compare those seconds for a chat, a retrying agent
 * and an analysis.
 */
import { EventEmitter } from 'node:events';
import type { Response } from 'express';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createLogger } from '../platform/logger';
import { streamAnswer } from './answer-stream';
import type { Agent } from './types';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
});

const agent: Agent = {
  provider: 'codex',
  providerLabel: 'Codex',
  model: '',
  reasoningEffort: 'high',
};

/**
 * Simulates an agent that reports progress after 7 s and sends text after 31 s. Returns the
 * heartbeats by second.
 */
async function recordHeartbeats(
  pausesForProgress: boolean,
  source: 'provider_progress' | 'provider_retry' = 'provider_progress',
) {
  const startedAt = Date.now();
  const beats: Record<number, string> = {};
  function write(line: string): void {
    // Skips the six characters of the 'data: ' prefix of a server-sent event.
    const { type, source, content } = JSON.parse(line.slice(6)) as Record<string, string>;
    // Progress events carry a `source` and heartbeats don't, which tells them apart.
    if (type === 'status' && !source) beats[(Date.now() - startedAt) / 1000] = content!;
  }
  const reply = { writeHead: vi.fn(), flushHeaders: vi.fn(), end: vi.fn(), write };
  await streamAnswer(Object.assign(new EventEmitter(), reply) as unknown as Response, {
    agent,
    logger: createLogger('Test'),
    pausesForProgress,
    async answer({ send }) {
      // Only whitespace, so it must not count as visible text and stop the heartbeats.
      send({ type: 'assistant_delta', content: '\n' });
      await vi.advanceTimersByTimeAsync(7000);
      send({ type: 'status', content: 'Thinking', source });
      await vi.advanceTimersByTimeAsync(24_000);
      send({ type: 'assistant_delta', content: 'Text' });
      // Leaves time for any heartbeat that wrongly continues after the text to be recorded.
      await vi.advanceTimersByTimeAsync(120_000);
      return { type: 'done' };
    },
    toErrorEvent: () => ({ type: 'error' }),
  });
  // The interval must be cleared once the answer ends.
  expect(vi.getTimerCount()).toBe(0);
  return beats;
}

test('pauses the chat heartbeat after agent progress, and stops it at the first text', async () => {
  // Heartbeats are due every 6 s, and progress at 7 s holds them for 12 s. Those at 12 and 18 s
  // are skipped, and the one at 24 s is sent.
  expect(await recordHeartbeats(true)).toEqual({
    6: expect.stringContaining('data. HIGH reasoning is slower but deeper.') as string,
    24: expect.stringContaining('Codex is still reasoning.') as string,
    30: expect.stringMatching(/\(30s\).*from the selected GPT model;/) as string,
  });
});

test('sends no heartbeats while the agent retries', async () => {
  // Only the heartbeat before the retry event is sent, since no later progress clears the retry.
  expect(Object.keys(await recordHeartbeats(true, 'provider_retry'))).toEqual(['6']);
});

test('never pauses the analysis heartbeat, and ignores an invalid interval', async () => {
  vi.stubEnv('WATCHLIST_COPILOT_STATUS_INTERVAL_MS', '-1');
  // Used as it is, -1 would be raised to the 3 s minimum and give heartbeats at 3 and 9 s too.
  expect(Object.keys(await recordHeartbeats(false))).toEqual(['6', '12', '18', '24', '30']);
});
