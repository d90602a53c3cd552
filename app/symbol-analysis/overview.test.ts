/*
 * Checks how `writeOverview` combines the settings of a provider with the overrides of a request,
 * by looking at what reaches a mocked `runPrompt`.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { PromptRunner } from '../ai_service';
import { writeOverview } from './overview';

afterEach(() => vi.unstubAllEnvs());

// An effort in the request counts for Codex only; Gemini and Claude ignore 'low'. A time limit of
// 5 is used as given, while NaN gives way to the setting.
test.each([
  ['codex', {}, { model: '', reasoningEffort: 'high', timeoutMs: 90_000 }],
  [
    'codex',
    { reasoningEffort: 'low', timeoutMs: 5 },
    { model: '', reasoningEffort: 'low', timeoutMs: 5 },
  ],
  [
    'gemini',
    { reasoningEffort: 'low', timeoutMs: NaN },
    { model: 'gemini-3.1-pro', reasoningEffort: '', timeoutMs: 90_000 },
  ],
  [
    'claude',
    { reasoningEffort: 'low' },
    {
      model: 'claude-sonnet-4-6',
      reasoningEffort: '',
      timeoutMs: 240_000,
      // It may read web pages without asking, but use no shell and no files.
      tools: 'WebSearch,WebFetch',
    },
  ],
] as const)('%s with %j runs with %j', async (provider, overrides, expected) => {
  // Keeps values set on the developer's machine from changing the expected defaults.
  for (const name of ['AI_OVERVIEW_CODEX_MODEL', 'AI_OVERVIEW_TIMEOUT_MS']) vi.stubEnv(name, '');
  const runPrompt = vi.fn().mockResolvedValue({ text: 'Up', stderrTail: null });
  const request = { provider, prompt: 'Why?', capability: 'research.briefing' };
  const runner = { runPrompt } satisfies PromptRunner;
  expect(await writeOverview(runner, { ...request, ...overrides })).toMatchObject({
    text: 'Up',
    model: expected.model,
  });
  // Compares the complete list of calls, so a second run or an extra option, such as `tools` for
  // Codex, fails the test.
  expect(runPrompt.mock.calls).toEqual([[{ ...request, ...expected }]]);
});
