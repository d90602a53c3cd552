import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { startSymbolAnalysis, type SymbolAnalysis } from '../../../tests/helpers/symbol-analysis';

let analysis: SymbolAnalysis;
beforeEach(async () => {
  analysis = await startSymbolAnalysis();
});
afterEach(() => analysis.stop());

const question = { symbol: ' brk.b ', context: { lastPrice: 431.2 } };

test('returns a playbook with the required headings', async () => {
  const reply = await analysis.post('symbol-overview', question);
  expect(reply).toMatchObject({
    status: 200,
    body: {
      success: true,
      symbol: 'BRK.B',
      provider: 'gemini',
      model: 'gemini-3.1-pro',
      language: 'en',
      mode: 'initial',
    },
  });
  const { messageMarkdown, overview } = reply.body as Record<string, string>;
  expect(overview).toBe(messageMarkdown);
  expect(messageMarkdown!.match(/^## .+/gm)).toEqual([
    '## Catalyst & Session Context',
    '## Momentum Bias',
    '## Long Scenario',
    '## Short Scenario',
    '## No-Trade / Wait Conditions',
    '## Immediate Next Steps',
  ]);
});

test('sends a follow-up with its conversation, in Hebrew', async () => {
  const turn = (role: string, messageMarkdown: unknown) => ({ role, messageMarkdown });
  const history = [
    turn('user', 'too old'),
    turn('assistant', 'Playbook'),
    turn('user', 'Why?'),
    turn('system', 'never mind'),
    turn('assistant', 'Volume costs $& more'),
    turn('assistant', ' '),
    turn('user', 'And now?'),
  ];
  const reply = await analysis.post('trade-assistant', {
    ...question,
    context: { symbol: 'of the caller' },
    language: 'HE',
    provider: 'codex',
    mode: 'follow_up',
    history,
    followUpText: 'Is the long still on?',
  });
  expect(reply).toMatchObject({
    status: 200,
    body: { symbol: 'BRK.B', language: 'he', model: '', mode: 'follow_up' },
  });
  const [call] = analysis.agents.readCalls();
  expect(call!.args).toContain('model_reasoning_effort="high"');
  const prompt = call!.input;
  expect(prompt).toContain('Output language: Hebrew.');
  expect(prompt).toContain('Previous assistant playbook / response:\nVolume costs $& more\n');
  expect(prompt).toContain('Latest follow-up question:\nIs the long still on?\n');
  expect(prompt).toContain('"symbol": "of the caller"');
  const shown = ['Playbook', 'Why?', 'Volume costs $& more', 'And now?'];
  expect([...prompt.matchAll(/"messageMarkdown": "(.*)"/g)].map(([, text]) => text)).toEqual(shown);
  expect(prompt).not.toContain('{{');
});

test.each([
  [{ symbol: 7 }, 'symbol is required'],
  [{ symbol: 'ABC1' }, 'symbol must be a valid ticker-like string'],
  [{ context: [] }, 'context object is required'],
  [{ language: 'fr' }, 'language must be "en" or "he"'],
  [{ provider: 'claude' }, 'provider must be "codex" or "gemini"'],
  [{ mode: 'last' }, 'mode must be "initial" or "follow_up"'],
  [{ mode: 'follow_up', followUpText: ' ' }, 'followUpText is required when mode is "follow_up"'],
])('%j is rejected without running a tool', async (fields, error) => {
  const reply = await analysis.post('trade-assistant', { ...question, ...fields });
  expect(reply).toEqual({ status: 400, body: { success: false, error } });
  expect(analysis.agents.readCalls()).toEqual([]);
});

test('returns the message of a failed tool, and leaves no process running', async () => {
  const error = 'Failed to generate AI trade assistant response';
  for (const [trait, details] of [
    ['login', /Run "agy" in a terminal/],
    ['hang', /timed out after 1500ms/],
  ] as const) {
    if (trait === 'hang') vi.stubEnv('AI_OVERVIEW_TIMEOUT_MS', '1500');
    analysis.agents.behave('agy', trait, 'leave-child');
    expect(await analysis.post('trade-assistant', question)).toEqual({
      status: 500,
      body: { success: false, error, details: expect.stringMatching(details) as string },
    });
  }
});
