/*
 * Tests the snapshot panel in a browser page, with replies from fake routes that a test can
 * replace while it runs. The helper renders the panel with live figures that differ from the
 * snapshot's, so the text on the page tells which source was used. Unmounting, moving the clock
 * and holding a stream open then exercise the cache that outlives the panel.
 */
import type { ComponentProps } from 'react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { page } from 'vitest/browser';
import { openEventStream, openPanelStage, type PanelStage } from '../fixtures/panel-stage';
import { analysisDone, streamOf } from '../fixtures/stock-analysis';
import { WatchlistSnapshotPanel } from './watchlist-snapshot-panel';

let stage: PanelStage;
/** The panel's cache lasts as long as the page, so each test uses its own symbol. */
let symbol = 'A';

/**
 * Volume, day low and day high differ from the props below, so preferring the snapshot would fail
 * the text checks. The previous close is passed as null there, so its 99 must come from here.
 */
const snapshot = {
  company: { name: 'Acme Inc.' },
  market: { snapshot: { avgVolume: 1000, volume: 5, previousClose: 99, dayLow: 1, dayHigh: 500 } },
};

const show = (props: Partial<ComponentProps<typeof WatchlistSnapshotPanel>> = {}) =>
  stage.show(
    <WatchlistSnapshotPanel
      symbol={symbol}
      lastPrice={100}
      change={1}
      changePercent={1.01}
      previousClose={null}
      volume={800}
      isDayOver={false}
      sessionOpen={99.5}
      sessionLow={90}
      sessionHigh={110}
      aiView={null}
      buildContext={() => ({})}
      onViewFullFundamentals={() => {}}
      {...props}
    />,
  );

/**
 * An exact name keeps a button whose longer name contains this one from matching.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true });
/**
 * Retries until the text appears, so it must be awaited. It also serves to wait for a reply.
 */
const expectText = (text: string) => expect.element(document.body).toHaveTextContent(text);

beforeEach(() => {
  // Drops a language stored by a test, which would otherwise change the texts of the next one.
  localStorage.clear();
  symbol += 'A';
  vi.spyOn(console, 'error').mockReturnValue();
  stage = openPanelStage({
    '/snapshot': () => snapshot,
    '/analyze-stock': () => streamOf(analysisDone()),
  });
});
// Restoring the mocks also sets the clock going again after the caching test.
afterEach(() => {
  stage.close();
  vi.restoreAllMocks();
});

it('prefers live values, falls back to the snapshot, and works without fundamentals', async () => {
  show();
  // 800 of an average 1000 gives 0.80x. Missing fundamentals cost only the beta, so no Retry
  // button may appear.
  await expectText('Volume800vs Avg 1.0K (0.80x)Open99.50Previous Close99.00Beta—');
  expect(button('Retry').query()).toBeNull();
});

it.each([
  [105, '90.00Day Range110.00', '75%'],
  [85, '90.00Day Range110.00', '0%'],
  [131, '—Day Range—', undefined],
])('shows a price of %d in the day range', (lastPrice, text, width) => {
  show({ lastPrice });
  const range = page.getByRole('group', { name: 'Day Range' }).element();
  expect(range.textContent).toBe(text);
  expect(range.querySelector<HTMLElement>('[style]')?.style.width).toBe(width);
});

it('caches for five minutes, and keeps the old data when a reload fails', async () => {
  show();
  await expectText('Acme Inc.');
  show({ symbol: 'OTHER' });
  show();
  expect(stage.requestsTo(`/${symbol}/snapshot`)).toHaveLength(1);

  stage.show(null);
  // One second past the five minutes for which data counts as fresh. The clock then stands still
  // at that moment.
  vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 301_000);
  stage.routes['/snapshot'] = () => new Response(null, { status: 500 });
  show();
  await expect.element(button('Retry')).toBeVisible();
  await expectText('Acme Inc.');
  stage.routes['/snapshot'] = () => snapshot;
  stage.routes[`/research-fundamentals/${symbol}`] = () => ({ success: true, beta: 1.234 });
  await button('Retry').click();
  await expectText('Beta1.23');
  expect(stage.requestsTo('/snapshot').at(-1)?.url.search).toBe('?forceRefresh=true');
});

it('keeps an AI view or an error that arrives while unmounted, and requests another only when forced', async () => {
  const stream = openEventStream();
  stage.routes['/analyze-stock'] = () => stream.response;
  show();
  await button('Analyze').click();
  // The panel is mounted again before the reply is sent, so the view has to reach it through the
  // symbol's store.
  stage.show(null);
  show();
  await stream.send(analysisDone());
  await stream.end();
  await expectText('Chips lead.');
  await button('Refresh').click();
  expect(stage.requestsTo('/analyze-stock')).toHaveLength(1);

  stage.routes['/analyze-stock'] = () => streamOf({ type: 'error', message: 'Limit reached.' });
  await button('Force').click();
  await expect.element(page.getByRole('alert')).toHaveTextContent('Limit reached.');
  await expectText('Chips lead.');

  const failing = openEventStream();
  stage.routes['/analyze-stock'] = () => failing.response;
  await button('Force').click();
  // Unmounting clears the error first. The next one arrives after that, so it must still be there
  // on the following mount.
  stage.show(null);
  await failing.send({ type: 'error', message: 'Signed out.' });
  await failing.end();
  show();
  await expect.element(page.getByRole('alert')).toHaveTextContent('Signed out.');
});

it('translates the computed indicators', async () => {
  localStorage.setItem('app_language', 'he');
  show({
    aiView: {
      biasStars: 2.5,
      bias: ['Neutral', 'neutral'],
      trend: ['Below VWAP', 'negative'],
      momentum: ['Building', 'positive'],
      risk: ['—', 'neutral'],
    },
  });
  await expectText('מתחת ל-VWAP');
  expect(document.querySelectorAll('[role=img] .fill-current')).toHaveLength(3);
});
