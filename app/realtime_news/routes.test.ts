import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { describe, expect, test, vi } from 'vitest';
import { isProcessAlive } from '../../tests/helpers/is-process-alive';
import { newsFolder, startNewsRoutes, writeNewsFile } from '../../tests/helpers/realtime-news';
import { createManualTimeout, MANUAL_TIMEOUT_MS } from '../../tests/helpers/manual-timeout';
import type { RealtimeNewsFeedReply } from '../shared/realtime-news';
import { parseCsvRows } from './csv';

const ITEMS = 'data/news_feed_items.csv';

test.each([
  ['\uFEFF a ,b\r\n1,2\r\n', [{ a: '1', b: '2' }]],
  ['\n\r\na,b\n"x, ""y""\r\nz", 2 ', [{ a: 'x, "y"\r\nz', b: ' 2 ' }]],
  ['a,b\nmid"dle,"x,""\n', [{ a: 'middle,x', b: '' }]],
  [
    'a,b,a\n1\n,,\r1,2,3,4',
    [
      { a: '', b: '' },
      { a: '3', b: '2' },
    ],
  ],
  ['a\n"never closed,\n', [{ a: 'never closed,\n', b: '' }]],
  ['a,b\n', []],
  ['', []],
])('parses the CSV %j', (text, rows) => {
  expect(parseCsvRows(text).map((row) => ({ a: row('a'), b: row('b') }))).toEqual(rows);
});

describe('the listing', () => {
  test('sorts by time, filters by source, and returns the time of the newest item of all sources', async () => {
    const { call } = await startNewsRoutes();
    writeNewsFile(
      ITEMS,
      [
        'title,source_id,published_at_utc,ingested_at_utc,categories',
        'undated,a,,2025-03-04T12:00:00Z,',
        'garbled,a,soon,,',
        'older,a,2025-03-04T12:00:00+02:00,, x | |y',
        'newer,b,2025-03-04T11:00:00Z,2025-03-04T09:00:00-05:00,',
      ].join('\n'),
    );
    const all = (await call<RealtimeNewsFeedReply>('?sourceId=%20')).body;
    expect(all.items.map(({ title }) => title)).toEqual(['newer', 'older', 'undated', 'garbled']);
    expect((await call('?sourceId=a&limit=1')).body).toMatchObject({
      total: 3,
      updatedAt: '2025-03-04T09:00:00-05:00',
      brief: null,
      items: [{ title: 'older', categories: ['x', 'y'], ingestedAtUtc: null, summary: '' }],
    });
  });

  test('clamps the limit to 1–200', async () => {
    const { call } = await startNewsRoutes();
    writeNewsFile(ITEMS, `title\n${'news\n'.repeat(250)}`);
    for (const [text, limit] of Object.entries({ '12x': 12, 0: 30, abc: 30, '-3': 1, 900: 200 })) {
      const { body } = await call<RealtimeNewsFeedReply>(`?limit=${text}`);
      expect([body.limit, body.items.length]).toEqual([limit, limit]);
    }
  });

  test('returns an error when the feed file exists but is unreadable', async () => {
    const { call } = await startNewsRoutes();
    mkdirSync(path.join(newsFolder, ITEMS), { recursive: true });
    expect((await call('')).status).toBe(500);
    expect(await call('/setup')).toMatchObject({
      status: 500,
      body: { state: 'error', lastErrorCode: 'setup_status_failed' },
    });
  });
});

describe('the setup', () => {
  test.each([
    ['not_started', {}],
    ['not_started', { 'last-status.json': '{broken' }],
    ['needs_login', { 'last-status.json': '{}' }],
    ['needs_login', { 'last-status.json': '{"x":{"login_required":true,"error_count":1}}' }],
    ['error', { 'setup-status.json': '{"lastError":"It broke."}' }],
    ['connected', { 'last-status.json': '{"x":{"usable_source_count":"1"}}' }],
    [
      'connected',
      { [ITEMS]: 'source_handle\nCNBC', 'last-status.json': '{"x":{"login_required":true}}' },
    ],
  ])('has the status %s with %j', async (state, files) => {
    const { call } = await startNewsRoutes();
    for (const [name, content] of Object.entries<string>(files)) writeNewsFile(name, content);
    expect((await call('/setup')).body['state']).toBe(state);
  });

  test('saves valid handles, keeps the other settings, and clears the error', async () => {
    const { call, settings } = await startNewsRoutes({ IB_HOST: '' });
    settings.writeSavedSettings({ IB_HOST: 'gateway.local' });
    writeNewsFile('setup-status.json', '{"lastError":"It broke.","lastLoginAt":"then"}');
    expect((await call('/setup', { value: '@a_b, A_B\nc' }, 'PUT')).body).toMatchObject({
      handles: ['a_b', 'c'],
      settingsSaved: true,
      lastError: null,
      lastLoginAt: 'then',
    });
    expect(process.env['X_FOLLOW_USERS']).toBe('a_b\nc');

    for (const [handles, error] of [
      [['ok', 'a-b'], 'Invalid X handle: a-b'],
      ['a/b,' + 'x'.repeat(21), `Invalid X handles: a/b, ${'x'.repeat(21)}`],
      [[], 'At least one X account is required.'],
      [null, 'At least one X account is required.'],
    ]) {
      const refusal = { status: 400, body: { error, code: 'invalid_x_handles' } };
      expect(await call('/setup', { handles }, 'PUT')).toMatchObject(refusal);
      expect(await call('/x-login', { handles })).toMatchObject(refusal);
    }
    expect(settings.readSavedSettings()).toEqual({
      IB_HOST: 'gateway.local',
      X_FOLLOW_USERS: 'a_b\nc',
    });
  });
});

describe('worker runs', () => {
  const log = path.join(newsFolder, 'runs.log');
  const gate = path.join(newsFolder, 'gate');
  const readRuns = () => (existsSync(log) ? readFileSync(log, 'utf8').trim().split('\n') : []);

  /**
   * A shell script in place of Python. It passes the version check, logs the worker's runs and then
   * behaves as configured.
   */
  function writeInterpreter(name: string, script: string): string {
    const file = path.join(newsFolder, name);
    mkdirSync(newsFolder, { recursive: true });
    const head = `[ "$1" = -c ] && exit\n[ "$3" = --config ] || exit 1\necho ${name}$X_MANUAL_LOGIN >> '${log}'`;
    writeFileSync(file, `#!/bin/sh\n${head}\n${script}\n`, { mode: 0o755 });
    return file;
  }

  const startWith = (first: string, timeoutMs?: number) =>
    startNewsRoutes(
      {
        QELT_PYTHON_RUNNER: writeInterpreter('first', first),
        PYTHON_BIN: writeInterpreter('second', 'echo done'),
      },
      timeoutMs,
    );

  test('a failed refresh is retried with the next interpreter, a failed login is not', async () => {
    const { call } = await startWith('echo broken >&2; exit 1');
    expect((await call('/x-login', {})).body).toMatchObject({
      error: 'Realtime news refresh exited with code 1',
      details: 'broken',
      setup: { state: 'error', lastError: 'broken' },
    });
    expect((await call('/refresh', {})).body).toMatchObject({
      refreshOutput: 'done',
      setup: { lastError: null, lastLoginAt: null },
    });
    expect(readRuns()).toEqual(['first1', 'first', 'second']);
  });

  test('a worker that hangs is killed and not retried', async () => {
    const { call } = await startWith(`echo $$ > '${gate}'; sleep 600`, MANUAL_TIMEOUT_MS);
    const timeout = createManualTimeout();
    const refresh = call('/refresh', {});
    await timeout.expireWhen(() => expect(readFileSync(gate, 'utf8')).toMatch(/^\d+\n$/));
    expect(await refresh).toMatchObject({
      status: 500,
      body: { code: 'realtime_news_refresh_failed' },
    });
    expect(readRuns()).toEqual(['first']);
    expect(isProcessAlive(Number(readFileSync(gate, 'utf8')))).toBe(false);
  });

  test('a login waits for a running refresh; any other call joins the current run', async () => {
    const { call, settings } = await startWith(`until [ -e '${gate}' ]; do sleep 0.05; done`);
    const calls = [call('/refresh', {}), call('/refresh', {})];
    await vi.waitFor(() => expect(readRuns()).toEqual(['first']));
    for (const handle of ['one', 'two']) {
      calls.push(call('/x-login', { handles: handle }));
      await vi.waitFor(() => expect(settings.readSavedSettings()['X_FOLLOW_USERS']).toBe(handle));
    }
    expect(readRuns()).toEqual(['first']);
    writeFileSync(gate, '');
    const replies = await Promise.all(calls);
    expect(replies.map(({ status }) => status)).toEqual([200, 200, 200, 200]);
    expect(readRuns()).toEqual(['first', 'first1']);
    expect(replies[2]?.body['setup']).toMatchObject({
      lastLoginAt: replies[2]?.body['refreshedAt'],
    });
  });
});
