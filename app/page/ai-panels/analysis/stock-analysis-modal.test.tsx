import type { ComponentProps } from 'react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { page } from 'vitest/browser';
import { openEventStream, openPanelStage, type PanelStage } from '../fixtures/panel-stage';
import { analysis, analysisDone, streamOf } from '../fixtures/stock-analysis';
import { StockAnalysisModal } from './stock-analysis-modal';

let stage: PanelStage;
let host: ReturnType<typeof createHost>;

const createHost = () => ({
  onClose: vi.fn(),
  onProgressChange: vi.fn(),
  onApplyAnnotations: vi.fn(),
  onClearAnnotations: vi.fn(),
  onAction: vi.fn(),
  onAskFollowUp: vi.fn(),
});

const contextWith = (barSize: string) => () => ({
  selectedSymbol: 'NVDA',
  // Prices change between any two calls.
  chart: { barSize, chartType: 'candle', lastRealtimeUpdate: `${Math.random()}`, latestBar: null },
  marketData: {
    lastRealtimeUpdate: null,
    selectedSymbolProvider: 'yfinance',
    selectedSymbolMode: null,
    selectedSymbolDelay: null,
  },
  portfolio: { broker: 'simulation' },
});

type Props = Partial<ComponentProps<typeof StockAnalysisModal>>;

const show = (props: Props = {}) =>
  stage.show(
    <StockAnalysisModal
      symbol="NVDA"
      isInView
      lastPrice={100}
      marketSessionHint="open"
      buildContext={contextWith('1 min')}
      {...host}
      {...props}
    />,
  );

function reopen(props?: Props) {
  stage.show(null);
  show(props);
}

const dialog = page.getByRole('dialog');
const button = (name: string) => page.getByRole('button', { name, exact: true });
const expectText = (text: string) => expect.element(dialog).toHaveTextContent(text);
const requests = () => stage.requestsTo('/analyze-stock');
const answerWith = (...events: object[]) =>
  (stage.routes['/analyze-stock'] = () => streamOf(...events));

beforeEach(() => {
  localStorage.clear();
  host = createHost();
  stage = openPanelStage({});
  answerWith(analysisDone());
});
afterEach(() => {
  stage.close();
  vi.restoreAllMocks();
});

it('reports progress while hidden, then shows the brief and passes its actions to the host', async () => {
  const stream = openEventStream();
  stage.routes['/analyze-stock'] = () => stream.response;
  show();
  await stream.send({ type: 'status', content: 'Thinking' });
  await expect
    .poll(() => host.onProgressChange.mock.lastCall)
    .toEqual([{ loading: true, ready: false, statusText: 'Thinking', error: null }]);
  expect(dialog.query()).toBeNull();
  await stream.send({ type: 'status', content: 'Signed out.', source: 'provider_retry' });
  await expectText('Signed out.');

  await stream.send(analysisDone());
  await stream.end();
  await expectText('Prev CloseStrong$98-2.00%Friday');
  await expectText('Entry—Stop$97.5Target$105.00R/R2.50 : 1');
  await button('Plot on chart').click();
  expect(host.onApplyAnnotations).toHaveBeenCalledWith(analysis);
  await button('Plotted').click();
  expect(host.onClearAnnotations).toHaveBeenCalledOnce();
  await button('Prepare Trade').click();
  expect(host.onAction).toHaveBeenCalledWith('prepare_trade', analysis);
  await button('Why now?').click();
  expect(host.onAskFollowUp).toHaveBeenCalledWith('Why now?', analysis);
});

it("prepares no trade in a symbol that a saved brief's agent has made up", async () => {
  answerWith(analysisDone({ symbol: 'AMD' }));
  show();
  await expectText(analysis.headline);
  reopen();
  await expectText('Cached');
  await button('Prepare Trade').click();
  expect(host.onAction).toHaveBeenCalledWith('prepare_trade', analysis);
});

it('disables trading when the analysis says to wait', async () => {
  answerWith(analysisDone({ tradeIdea: { ...analysis.tradeIdea, side: 'wait', trigger: '' } }));
  show();
  await expectText('No actionable setup');
  expect(dialog.element().textContent).not.toContain('R/R');
  await expect.element(button('Prepare Trade')).toBeDisabled();
});

it('reuses a brief for 30 minutes on the same chart, and later only if a run fails', async () => {
  show();
  await expectText(analysis.headline);
  reopen();
  await expectText('Cached');
  expect(host.onProgressChange.mock.lastCall).toMatchObject([{ loading: false, ready: true }]);
  expect(requests()).toHaveLength(1);

  answerWith({ type: 'error', message: 'Codex is signed out.' });
  reopen({ buildContext: contextWith('5 mins') });
  await expectText('Codex is signed out.');
  expect(dialog.element().textContent).not.toContain(analysis.headline);

  vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 31 * 60_000);
  reopen();
  await expectText('Showing last saved brief. Refresh failed.');
  await expectText(analysis.headline);
  expect(requests()).toHaveLength(3);
});

it('stays open during a refresh, and cancels the run on unmount', async () => {
  show();
  await expectText(analysis.headline);
  const stream = openEventStream();
  stage.routes['/analyze-stock'] = () => stream.response;
  await button('Refresh analysis').click();
  await stream.send({ type: 'assistant_delta', content: 'Turning ' });
  await stream.send({ type: 'assistant_delta', content: 'lower' });
  await expectText('Turning lower');
  stage.show(null);
  expect(requests()[1]?.signal?.aborted).toBe(true);
});

it('goes on while it is out of view, and shows its brief on return', async () => {
  const stream = openEventStream();
  stage.routes['/analyze-stock'] = () => stream.response;
  show();
  await expect.poll(requests).toHaveLength(1);
  show({ isInView: false });
  await stream.send(analysisDone());
  await stream.end();
  await expect.poll(() => host.onProgressChange.mock.lastCall).toMatchObject([{ ready: true }]);
  expect(dialog.query()).toBeNull();
  show();
  await expectText(analysis.headline);
  expect(requests()).toHaveLength(1);
});

it('ignores a late result for the previous symbol', async () => {
  const [old, current] = [openEventStream(), openEventStream()];
  const replies = [old.response, current.response];
  stage.routes['/analyze-stock'] = () => replies.shift();
  show();
  show({ symbol: 'AMD' });
  await old.send(analysisDone());
  await old.end();
  await current.send(analysisDone({ headline: 'About AMD' }));
  await current.end();
  await expectText('About AMD');
  expect(Object.keys(localStorage).filter((key) => key.includes('NVDA'))).toEqual([]);
});

it.each([
  [[], 'Analysis ended without a structured result.', true],
  [
    [{ type: 'error', message: '', code: 'AGENT_NOT_INSTALLED', values: { agent: 'Codex' } }],
    "Codex isn't installed on this computer.",
    true,
  ],
  [[{ type: 'error', message: 'Limit reached.', code: 'rate_limited' }], 'Limit reached.', false],
])('shows the error when the stream contains only %j', async (events, text, canRetry) => {
  answerWith(...events);
  show();
  await expect.element(page.getByRole('alert')).toHaveTextContent(text);
  expect(button('Try again').query() !== null).toBe(canRetry);
  expect(button('Refresh analysis').query() !== null).toBe(canRetry);
});

it('caches only the newest 50 briefs', async () => {
  for (let age = 1; age <= 50; age += 1) {
    const entry = { analysis, generatedAt: 'then', cachedAt: 100 - age };
    localStorage.setItem(`stock_analyze_cache_v1:AGE${age}`, JSON.stringify(entry));
  }
  show();
  await expectText(analysis.headline);
  const keys = Object.keys(localStorage).filter((key) => key.startsWith('stock_analyze'));
  expect(keys).toHaveLength(50);
  expect(keys).not.toContain('stock_analyze_cache_v1:AGE50');
});
