import { mkdirSync, readdirSync, utimesSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { describe, expect, test, vi } from 'vitest';
import { startBriefings } from '../../../tests/helpers/briefings';
import { AppError } from '../../shared/errors';
import type { ResearchBriefingJob } from '../../shared/research-briefings';
import { RESEARCH_CACHE_DIR } from '../research-cache';
import { extractBriefingCitations } from './citations';

const PATH = '/research-briefing';
const ANSWER = 'Sales  grew,\n[Wire](https://www.example.com/a)';
const request = { symbol: 'AAPL', context: {} };
const folder = path.join(RESEARCH_CACHE_DIR, 'AAPL');

test('citations are the first 25 distinct web links', () => {
  const others = `[a](ftp://x.test) [b](https://x.test "title") [${'c'.repeat(201)}](https://y.test)`;
  const text = `[ First ](https://www.a.test/1) [Again](https://www.a.test/1) [Odd](http://%) ${others}`;
  expect(extractBriefingCitations(text)).toEqual([
    { title: 'First', url: 'https://www.a.test/1', host: 'a.test' },
    { title: 'Odd', url: 'http://%', host: '' },
  ]);
  const many = Array.from({ length: 30 }, (_, index) => `[t](https://a.test/${index})`).join(' ');
  expect(extractBriefingCitations(many)).toHaveLength(25);
});

test.each<[object, string]>([
  ...['..', '...', '-', '6758.T', 'A/B', 'A'.repeat(16), 7].map((symbol): [object, string] => [
    { symbol },
    'symbol must be a valid ticker-like string',
  ]),
  [{ context: [] }, 'context object is required'],
  [{ language: '' }, 'language must be "en" or "he"'],
  [{ provider: 'other' }, 'provider must be "codex", "gemini", or "claude"'],
  [{ customText: 'x'.repeat(1201) }, 'customText must be <= 1200 characters'],
])('rejects the invalid request %#', async (change, error) => {
  const { call } = await startBriefings(ANSWER);
  for (const route of [PATH, `${PATH}/jobs`]) {
    const reply = await call(route, { ...request, ...change });
    expect(reply).toEqual({ status: 400, body: { success: false, error } });
  }
});

describe('a briefing', () => {
  test('is written from the context, stored, and returned unchanged when read again', async () => {
    const { call, agent } = await startBriefings(ANSWER);
    const context = { symbolSnapshot: { lastPrice: 187.2 }, signalBars: [{}, {}] };
    const choices = { language: 'HE', provider: ' Claude ', customText: ' margins $& ' };
    const { body } = await call(PATH, { symbol: ' brk.b ', context, ...choices });
    const id = 'BRK.B_2025-03-04T15-04-05-123Z';
    expect(body).toMatchObject({
      id,
      provider: 'claude',
      language: 'he',
      wordCount: 3,
      citations: [{ host: 'example.com' }],
      requestContextSummary: {
        snapshot: { lastPrice: 187.2 },
        sessionContext: null,
        recentBars: 2,
      },
    });
    const { prompt } = agent.mock.calls[0]![0];
    for (const part of ['in Hebrew', 'margins $&', '"symbol": "BRK.B"', '"lastPrice": 187.2']) {
      expect(prompt).toContain(part);
    }
    expect((await call(`${PATH}/BRK.B/${id}`)).body).toEqual(body);
    expect((await call(`${PATH}/AAPL/${id}`)).status).toBe(404);
    expect((await call(`${PATH}/AAPL/..%2FBRK.B%2F${id}`)).status).toBe(400);
  });

  test('replaces the oldest one of a full history, and deletes no other file', async () => {
    const { call } = await startBriefings(ANSWER);
    vi.stubEnv('AI_RESEARCH_BRIEFING_MAX_HISTORY', '3');
    mkdirSync(folder, { recursive: true });
    const oldestFirst = ['company_description', 'AAPL_2024-03', 'AAPL_2024-01', 'AAPL_2024-02'];
    for (const [index, name] of oldestFirst.entries()) {
      writeFileSync(path.join(folder, `${name}.json`), name.endsWith('02') ? '{broken' : '{}');
      utimesSync(path.join(folder, `${name}.json`), 1000 + index, 1000 + index);
    }
    const { id } = (await call(PATH, request)).body;
    expect(readdirSync(folder)).toHaveLength(4);
    expect(readdirSync(folder)).toContain('company_description.json');
    expect((await call(`${PATH}/history/aapl`)).body['items']).toMatchObject([
      { id, wordCount: 3, provider: 'codex', language: 'en' },
      { id: 'AAPL_2024-01', symbol: 'AAPL', wordCount: null },
    ]);
    expect((await call(`${PATH}/AAPL/AAPL_2024-02`)).status).toBe(500);
    expect((await call(`${PATH}/history/MSFT`)).body['items']).toEqual([]);
  });

  test('is returned even if it cannot be stored, and a failed run returns 500', async () => {
    const { call, agent } = await startBriefings(ANSWER);
    writeFileSync(RESEARCH_CACHE_DIR, 'not a folder');
    expect((await call(PATH, request)).body['briefingMarkdown']).toBe(ANSWER);
    agent.mockRejectedValue(new AppError('Failed', { httpStatus: 429, details: 'Limit reached' }));
    expect(await call(PATH, request)).toMatchObject({
      status: 500,
      body: { error: 'Failed to generate AI research briefing', details: 'Limit reached' },
    });
  });
});

describe('a briefing job', () => {
  type JobReply = { job: ResearchBriefingJob };

  async function readEvents(stream: Response): Promise<string[]> {
    const events = (await stream.text()).matchAll(/^event: (\w+)\ndata: (.*)\n\n/gm);
    return [...events].map(([, name, data]) => {
      return `${name} ${(JSON.parse(data!) as JobReply).job.phase}`;
    });
  }

  test('continues when its event stream is closed, and can be followed again', async () => {
    const { call, url, holdNextRun, waitForJob } = await startBriefings(ANSWER);
    const release = holdNextRun();
    const { job } = (await call<JobReply>(`${PATH}/jobs`, request)).body;
    expect(job).toMatchObject({ id: 'm7umdbsz-1', status: 'queued', phaseDetails: null });
    await waitForJob(`${PATH}/jobs/${job.id}`, 'running_ai');

    const open = () => fetch(`${url}${PATH}/stream/${job.id}`);
    await (await open()).body?.cancel();
    const streams = [await open(), await open()];
    release();
    for (const stream of streams) {
      expect(await readEvents(stream)).toEqual([
        'update running_ai',
        'update persisting',
        'update done',
        'end done',
      ]);
    }
    expect(await readEvents(await open())).toEqual(['update done', 'end done']);
  });

  test('keeps its error, and expires only when a later job is created', async () => {
    const { call, agent, clock, waitForJob } = await startBriefings(ANSWER);
    agent.mockRejectedValue(new Error('Not signed in'));
    const { id } = (await call<JobReply>(`${PATH}/jobs`, request)).body.job;
    const job = await waitForJob(`${PATH}/jobs/${id}`, 'error');
    expect(job).toMatchObject({ status: 'failed', error: 'Not signed in', result: null });

    clock.now += 30 * 60_000 + 1;
    expect((await call(`${PATH}/jobs/${id}`)).status).toBe(200);
    await call(`${PATH}/jobs`, request);
    const missing = { status: 404, body: { success: false, error: 'job not found' } };
    expect(await call(`${PATH}/jobs/${id}`)).toEqual(missing);
    expect(await call(`${PATH}/stream/${id}`)).toEqual(missing);
  });
});
