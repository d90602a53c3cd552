/*
 * Tests the news research from the HTTP request down to the agent tools, whose behavior each test
 * sets with `behave`. The tests cover the life of a cached answer, the messages of failed tools,
 * the cleanup after a timeout and the parsing of requests. Every test gets a newly started
 * analysis, and after each one the folder for temporary runs must be empty.
 */
import { existsSync, readdirSync, readFileSync, utimesSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { dataRoot } from '../../../tests/helpers/own-data-root';
import { startSymbolAnalysis, type SymbolAnalysis } from '../../../tests/helpers/symbol-analysis';
import { isProcessAlive } from '../../../tests/helpers/is-process-alive';
import { createManualTimeout, MANUAL_TIMEOUT_MS } from '../../../tests/helpers/manual-timeout';
import { readNewsRequest } from './request';
import { researchNews } from './research-news';

/** Temporary folders of active runs. */
const runFolders = path.join(dataRoot, 'tmp_ai_outputs/ai_news_catalyst');

let analysis: SymbolAnalysis;
beforeEach(async () => {
  analysis = await startSymbolAnalysis();
});
afterEach(async () => {
  // Stopping comes first, so that nothing is still running when the folder is checked. Tests that
  // start no agent may never create the folder.
  await analysis.stop();
  expect(existsSync(runFolders) ? readdirSync(runFolders) : []).toEqual([]);
});

test('researches news once, then caches them for 12 hours', async () => {
  // The lower-case symbol and the capital in the provider must both be normalized, as the path of
  // the cache file below shows.
  const question = { symbol: 'brk.b', provider: 'Claude', companyName: 'Société', maxItems: 6 };
  // `runs` counts all agent calls of this test so far, so a number that stays the same means that
  // the cache gave the answer.
  const ask = async (fields = {}) => {
    const { status, body } = await analysis.post('news-catalyst', { ...question, ...fields });
    return { status, body, runs: analysis.agents.readCalls().length };
  };
  // The last part of the name is a hash of the symbol, provider, company name, item limit and
  // cache version. Changing any of them, or the order in which they are hashed, changes this path.
  const cacheFile = path.join(
    dataRoot,
    'research_cache/BRK.B/ai_news_claude_c90029a4edef07f8.json',
  );
  const cache = { fromCache: false, isStale: false, forceRefresh: false, ttlMs: 43_200_000 };

  // With nothing cached, `cacheOnly` must end in a 404 and not start an agent.
  expect(await ask({ cacheOnly: true })).toMatchObject({
    status: 404,
    body: {
      success: false,
      symbol: 'BRK.B',
      cache: { ...cache, cacheOnly: true, expiresAt: null },
    },
    runs: 0,
  });
  const found = await ask();
  const bundle = { success: true, items: [], tool: 'Claude Code', model: 'claude-sonnet-4-6' };
  expect(found).toMatchObject({ status: 200, body: { ...bundle, cache }, runs: 1 });
  // The file must hold the reply without `cache`, which describes a single reply and would be
  // wrong in the next one.
  const cachedBundle = JSON.parse(readFileSync(cacheFile, 'utf8')) as object;
  expect({ ...cachedBundle, cache: found.body['cache'] }).toEqual(found.body);
  expect(cachedBundle).not.toHaveProperty('cache');
  expect(await ask()).toMatchObject({ body: { ...bundle, cache: { fromCache: true } }, runs: 1 });

  // The age of the news is the modification time of the file, so setting it back by 13 hours
  // passes the limit of 12 without waiting.
  const longAgo = new Date(Date.now() - 13 * 3_600_000);
  utimesSync(cacheFile, longAgo, longAgo);
  // `cacheOnly` outranks `forceRefresh` and accepts stale news, so the count stays at 1.
  expect(await ask({ cacheOnly: true, forceRefresh: true })).toMatchObject({
    body: { cache: { fromCache: true, isStale: true } },
    runs: 1,
  });
  // The same stale file now causes a second run, which writes the file anew and makes it fresh
  // again.
  expect(await ask()).toMatchObject({ body: { cache }, runs: 2 });
  // The file is fresh at this point, so only `forceRefresh` can explain the third run. The text
  // 'yes' counts as true.
  expect(await ask({ forceRefresh: 'yes' })).toMatchObject({
    body: { cache: { ...cache, forceRefresh: true } },
    runs: 3,
  });
  // A file with broken JSON is treated like a missing one: the news are researched again and the
  // request succeeds.
  writeFileSync(cacheFile, '{"items": [');
  expect(await ask()).toMatchObject({ status: 200, body: { cache }, runs: 4 });
});

test('reads the result of Claude Code with "verbose" in its settings', async () => {
  analysis.agents.behave('claude', 'verbose');
  expect(
    await analysis.post('news-catalyst', { symbol: 'MSFT', provider: 'claude' }),
  ).toMatchObject({ status: 200, body: { success: true, items: [] } });
});

// The patterns differ partly because `researchNews` puts the name of the tool before a reason
// without a code, but passes on a reason with a code unchanged.
test.each([
  ['codex', 'rate-limit', /^Codex: You have hit your usage limit/],
  ['codex', 'login', /^Codex authentication failed. Run "codex login"/],
  ['codex', 'fail', /^Codex: The model is overloaded\.$/],
  ['claude', 'rate-limit', /^Claude Code: You have hit your usage limit/],
  ['codex', 'silent', /^Codex gave no answer/],
  ['claude', 'refuse', /^Claude Code gave an answer that is no JSON: I can't help/],
] as const)(
  '%s failures (%s) return the message of the tool, without a retry',
  async (provider, trait, reason) => {
    analysis.agents.behave(provider, trait);
    expect(await analysis.post('news-catalyst', { symbol: 'AAPL', provider })).toEqual({
      status: 500,
      body: {
        success: false,
        error: 'Failed to fetch AI news/catalyst bundle',
        details: expect.stringMatching(reason) as string,
      },
    });
    expect(analysis.agents.readCalls()).toHaveLength(1);
    // A failure must not be cached, or it would be repeated until the entry expired.
    expect(existsSync(path.join(dataRoot, 'research_cache/AAPL'))).toBe(false);
  },
);

test.each(['codex', 'claude'] as const)('a timeout stops the research by %s', async (provider) => {
  const python = path.join(dataRoot, 'python');
  // `exec` replaces the shell but keeps its process ID, so the file names the Python process
  // itself.
  writeFileSync(python, `#!/bin/sh\necho $$ > '${python}.pid'\nexec python3 "$@"`, { mode: 0o700 });
  vi.stubEnv('QELT_PYTHON_RUNNER', python);
  analysis.agents.behave(provider, 'hang', 'ignore-sigterm', 'leave-child');
  const request = readNewsRequest({ symbol: 'AAPL', provider });
  const timeout = createManualTimeout();
  // Called without the route, so that the test can pass its own time limit and see the original
  // error.
  const research = researchNews(request, { ...analysis, timeoutMs: MANUAL_TIMEOUT_MS });
  // `afterEach` checks that the agent and its child process have exited.
  await timeout.expireWhen(() =>
    expect(analysis.agents.readCalls()).toMatchObject([{ childPid: expect.any(Number) as number }]),
  );
  await expect(research).rejects.toThrow(`gave no answer within ${MANUAL_TIMEOUT_MS / 1000} s`);
  // The Python script has to be gone as well, not just the agent that it started.
  expect(isProcessAlive(Number(readFileSync(`${python}.pid`, 'utf8')))).toBe(false);
});

// Fractions are rounded down (7.9 to 7), numbers outside 1 to 10 move to the nearest limit (0 to
// 1, '50' to 10), and unusable values become 5. The company name is trimmed before it is cut; the
// other way round, the leading space would leave only 119 letters.
test.each([
  [{}, { provider: 'codex', maxItems: 5, forceRefresh: false }],
  [
    { maxItems: 7.9, forceRefresh: 'false' },
    { maxItems: 7, forceRefresh: false },
  ],
  [{ maxItems: { toString: 1, valueOf: 1 } }, { maxItems: 5 }],
  [{ maxItems: 0 }, { maxItems: 1 }],
  [{ maxItems: '50' }, { maxItems: 10 }],
  [
    { maxItems: 'many', provider: 'gemini' },
    { maxItems: 5, provider: 'codex' },
  ],
  [{ companyName: ` ${'x'.repeat(150)}` }, { companyName: 'x'.repeat(120) }],
])('%j is parsed as %j', (fields, request) => {
  // `toMatchObject` ignores further fields, so a row lists only those it is about.
  expect(readNewsRequest({ symbol: 'AAPL', ...fields })).toMatchObject(request);
});
