/*
 * Runs direction predictions from the HTTP request to the reply, with agents whose calls are
 * recorded and whose failures can be chosen. Each test starts its own analysis server and stops it
 * afterwards. `ask` sends a request built from recorded market data, and `readPrompt` shows what
 * the model was given. Together they cover the prompt, the choice of model, the requests that must
 * not reach a model, and how failures are reported.
 */
import { readFileSync } from 'node:fs';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, it, test, vi } from 'vitest';
import { dataRoot } from '../../../tests/helpers/own-data-root';
import { startSymbolAnalysis, type SymbolAnalysis } from '../../../tests/helpers/symbol-analysis';
import market from '../../../tests/recorded/edge-signals.json';

let analysis: SymbolAnalysis;
beforeEach(async () => {
  analysis = await startSymbolAnalysis();
});
afterEach(() => analysis.stop());

const { horizonMinutes, targetPercent, referencePrice } = market.question;

/** Sends a valid request with a fresh price. */
function ask(fields: Record<string, unknown> = {}, context: Record<string, unknown> = {}) {
  // The time is taken at each call, since a price older than the limit would end the request
  // before a model runs.
  const lastUpdate = new Date().toISOString();
  // The symbol has spaces and lower case on purpose: the reply must contain `SOXL`. Fields given
  // by a test replace the defaults, and those in `context` replace single parts of the market
  // data.
  return analysis.post('direction-prediction', {
    symbol: ' soxl ',
    horizonMinutes,
    targetPercent,
    ...fields,
    context: {
      ...market.context,
      symbolSnapshot: { lastPrice: referencePrice, lastUpdate },
      recentBarsCsv: market.context.recentBarsCsv.join('\r\n'),
      ...context,
    },
  });
}

/** Returns the last prompt, and the market data in it. */
function readPrompt() {
  const { input, args } = analysis.agents.readCalls().at(-1)!;
  // The market data must be the last part of the prompt and start with `symbol`, indented by two
  // spaces. Text after it would make `JSON.parse` throw.
  const market = JSON.parse(input.slice(input.indexOf('\n{\n  "symbol"'))) as Record<
    string,
    unknown
  >;
  return { input, args, market };
}

describe('a prediction', () => {
  it('uses edge signals that match independently calculated values', async () => {
    const reply = await ask({ contextMode: 'edge_signal_pack' });
    expect(reply).toMatchObject({
      status: 200,
      body: {
        ...market.question,
        success: true,
        symbol: 'SOXL',
        provider: 'codex',
        model: '',
        language: 'en',
        contextMode: 'edge_signal_pack',
        verdict: 'no_edge',
        probabilities: { upFirst: 25, downFirst: 25, noEdge: 50 },
      },
    });
    const { input, market: seen } = readPrompt();
    expect(seen).toMatchObject({ ...market.question, marketTimeZone: 'America/New_York (ET)' });
    // The whole pack is compared with the recorded one, so a changed formula or an added field
    // fails here.
    expect(seen['edgeSignalPack']).toEqual(market.edgeSignalPack);
    expect(seen['indicators']).toMatchObject({ atrPct: '0.182', vwap: null });
    expect(input).toContain('- Up target price (+0.5%): 101.0226\n');
    // Braces left in the prompt would mean that a placeholder of the template was not filled.
    expect(input).not.toContain('{{');
    const lastPrompt = path.join(dataRoot, 'logs/ai_direction_prediction_last_prompt.txt');
    // The saved copy must be exactly what the agent received.
    expect(readFileSync(lastPrompt, 'utf8')).toBe(input);
  });

  it('sends only plain bars to the model by default', async () => {
    expect(await ask({ provider: 'claude', language: 'HE' })).toMatchObject({
      status: 200,
      body: { contextMode: 'bars_only_ohlcv', model: 'claude-sonnet-4-6', language: 'he' },
    });
    const { input, args, market: seen } = readPrompt();
    // `toEqual` also fails for extra fields, which proves that neither indicators nor edge signals
    // reach the model in this mode.
    expect(seen).toEqual({
      ...market.question,
      symbol: 'SOXL',
      generatedAt: expect.any(String) as string,
      marketTimeZone: 'America/New_York (ET)',
      contextMode: 'bars_only_ohlcv',
      recentBarsCsv: market.plainBars.join('\n'),
    });
    expect(input).toContain('- Output language: Hebrew\n');
    // The model needs no tools for this.
    expect(args[args.indexOf('--tools') + 1]).toBe('');
  });

  it('uses the configured model, else the selection of the user', async () => {
    // No direction setting is given at first, so the selected effort applies to both tools. The
    // selected Claude model does not: `opus` is an alias, which `chooseModel` skips in favour of
    // the default model.
    analysis.aiProviders.saveSelection('codex', { model: 'gpt-6-sol', reasoningEffort: 'xhigh' });
    analysis.aiProviders.saveSelection('claude', { model: 'opus', reasoningEffort: 'max' });
    await ask();
    expect(readPrompt().args).toContain('model_reasoning_effort="xhigh"');
    await ask({ provider: 'claude' });
    expect(readPrompt().args.join(' ')).toContain('--model claude-sonnet-4-6 --effort max');

    // An alias is accepted when it is configured for predictions. The effort comes from the
    // variable shared with Codex, as the one for Claude is not set, and is read in lower case.
    vi.stubEnv('AI_DIRECTION_CLAUDE_MODEL', 'opus');
    vi.stubEnv('AI_DIRECTION_REASONING_EFFORT', 'LOW');
    await ask({ provider: 'claude' });
    expect(readPrompt().args.join(' ')).toContain('--model opus --effort low');
  });
});

describe('runs no model', () => {
  // Negative minutes give a time in the future.
  const minutesAgo = (minutes: number) => new Date(Date.now() - minutes * 60_000).toISOString();
  const quote = (lastUpdate: string | null) => ({
    symbolSnapshot: { lastPrice: referencePrice, lastUpdate },
  });

  // Prices may differ from now by 5 minutes by default, so 6 is too much in either direction. The
  // 16 lines of the last case contain 14 bars, one fewer than needed.
  it.each([
    ['old prices', quote(minutesAgo(6)), /too old/],
    ['prices from the future', quote(minutesAgo(-6)), /too old/],
    ['prices without a time', quote(null), /too old/],
    ['14 bars', { recentBarsCsv: market.context.recentBarsCsv.slice(0, 16).join('\n') }, /15/],
  ])('for %s', async (_case, context, reason) => {
    // Too little data is not an error: the reply has status 200 and a verdict with its reason as
    // the evidence.
    expect(await ask({}, context)).toMatchObject({
      status: 200,
      body: {
        verdict: 'insufficient_data',
        probabilities: { upFirst: 0, downFirst: 0, noEdge: 100 },
        evidenceLines: [expect.stringMatching(reason)],
      },
    });
    expect(analysis.agents.readCalls()).toEqual([]);
  });

  // The numbers lie just beyond their limits: 10.01 percent against 10, and 1201 characters
  // against the default of 1200.
  it.each([
    [{ symbol: '..' }, 'symbol must be a valid ticker-like string'],
    [{ provider: 'gemini' }, 'provider must be "codex" or "claude"'],
    [{ horizonMinutes: 20 }, 'horizonMinutes must be one of 5, 10, 15, or 30'],
    [{ targetPercent: 10.01 }, 'targetPercent must be a positive number no greater than 10'],
    [{ customText: 'x'.repeat(1201) }, 'customText must be <= 1200 characters'],
  ])('for an invalid request: %j', async (fields, error) => {
    expect(await ask(fields)).toEqual({ status: 400, body: { success: false, error } });
    expect(analysis.agents.readCalls()).toEqual([]);
  });
});

// The status tells the kinds of failure apart: 429 for a usage limit, 401 for a missing login, 504
// for a timeout, and 502 for output that holds no usable answer. An error status from Claude's own
// envelope, such as 500, is passed on.
test.each([
  ['codex', 'rate-limit', 429, /^Codex: You have hit your usage limit/],
  ['claude', 'fail', 500, /^The model is overloaded\.$/],
  ['claude', 'login', 401, /claude auth login/],
  ['claude', 'rate-limit', 429, /^Claude Code: You have hit your usage limit/],
  ['codex', 'refuse', 502, /^I can't help/],
  ['claude', 'garbage', 502, /Half an ans/],
  ['codex', 'hang', 504, /^codex request timed out after 1500ms$/],
  ['claude', 'hang', 504, /timed out after 1500ms/],
] as const)(
  '%s failures (%s) return their status and reason',
  async (provider, trait, status, reason) => {
    // Replaces the default limit of 90 seconds. It works after the server has started because
    // settings are read at each use.
    if (trait === 'hang') vi.stubEnv('AI_DIRECTION_TIMEOUT_MS', '1500');
    analysis.agents.behave(provider, trait, 'leave-child');
    // The error text is the same for all failures, so only the status and the details tell the
    // user what went wrong.
    expect(await ask({ provider })).toMatchObject({
      status,
      body: {
        success: false,
        error: 'Failed to generate AI direction prediction',
        details: expect.stringMatching(reason) as string,
      },
    });
  },
);
