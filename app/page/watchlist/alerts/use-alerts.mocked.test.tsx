import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { MarketBar } from '../../../shared/market-bars';
import { normalizeDailyTradesResponse, normalizePositionsResponse } from '../../foundation/api';
import {
  loadCopilotAlerts,
  useAlertProblems,
  writeCopilotAlerts,
  type CopilotAlert,
} from '../../foundation/copilot';
import { I18nProvider } from '../../foundation/i18n';
import { createDesk, type Desk } from '../desk/desk';
import type { StrategySeries } from '../types';
import { playAlertTone } from './play-tone';
import { useAlerts } from './use-alerts';

vi.mock(import('./play-tone'), () => ({ playAlertTone: vi.fn() }));

const bar: MarketBar = {
  date: new Date().toISOString(),
  open: 100,
  high: 100,
  low: 100,
  close: 100,
  volume: 1,
};
const alert = (id: string, body: string): CopilotAlert => ({
  id,
  symbol: 'SPY',
  title: id,
  triggerSummary: id,
  timeframe: '1 min',
  status: 'active',
  requiredConditions: [],
  idealConditions: [],
  warnings: [],
  readyToConfirm: true,
  sourceMessage: null,
  createdAt: '',
  updatedAt: '',
  tradingDateEt: '',
  expiresAt: null,
  firedAt: null,
  firedPrice: null,
  firedSummary: null,
  firedDetails: null,
  acknowledgedAt: null,
  code: `exports.evaluate = (context) => { ${body} };`,
});
const ofPaper = { success: true, broker: 'alpaca', tradingMode: 'paper' };
const account = normalizePositionsResponse(ofPaper as never);
const trades = normalizeDailyTradesResponse(ofPaper as never);

let desk: Desk;
let root: Root;
let container: HTMLElement;

function Alerts() {
  useAlerts(desk, () => undefined);
  const problems = useAlertProblems();
  return Object.entries(problems).map(([id, { kind, reason }]) => `${id} ${kind}: ${reason.text} `);
}
const setMinutes = (series: Partial<StrategySeries>) =>
  desk.strategies.set({
    strategyBars: { SPY: { '1 min': { bars: [bar], history: 'loading', error: null, ...series } } },
  });

beforeEach(() => {
  localStorage.clear();
  vi.spyOn(console, 'info').mockReturnValue();
  vi.spyOn(console, 'warn').mockReturnValue();
  desk = createDesk();
  container = document.createElement('div');
  root = createRoot(container);
});
afterEach(() => {
  root.unmount();
  vi.restoreAllMocks();
});

it('reports why an alert can’t be evaluated, and fires none before its history has loaded', async () => {
  const broken = alert('broken', 'return context.missing.price;');
  const newHigh = alert(
    'high',
    'return { matched: context.price >= Math.max(...context.bars.map((bar) => bar.high)) };',
  );
  writeCopilotAlerts([broken, newHigh]);
  desk.strategies.set({ alerts: [broken, newHigh] });
  setMinutes({});
  root.render(
    <I18nProvider>
      <Alerts />
    </I18nProvider>,
  );
  await expect
    .poll(() => container.textContent)
    .toContain('high waiting: Your account is loading.');

  desk.broker.set({ account, trades });
  await expect
    .poll(() => container.textContent)
    .toContain('high waiting: The price history of SPY (1 min) is loading.');
  setMinutes({ history: 'failed', error: { text: 'HTTP 429' } });
  await expect.poll(() => container.textContent).toContain("can't be loaded: HTTP 429");
  expect(loadCopilotAlerts().map(({ status }) => status)).toEqual(['active', 'active']);

  setMinutes({ history: 'loaded' });
  await expect
    .poll(() => container.textContent)
    .toMatch(/^broken failed: Cannot read .*'price'\) \(line 1\) $/);
  await expect.poll(() => vi.mocked(playAlertTone).mock.calls).toEqual([['confirmed']]);
  expect(loadCopilotAlerts()).toMatchObject([{ id: 'high', status: 'fired' }, { id: 'broken' }]);
});

it('reports that an alert gets no prices during an outage', async () => {
  desk.broker.set({ account, trades });
  desk.strategies.set({ alerts: [alert('low', 'return { matched: context.price < 90 };')] });
  setMinutes({ history: 'loaded', isInterrupted: true });
  root.render(
    <I18nProvider>
      <Alerts />
    </I18nProvider>,
  );
  await expect.poll(() => container.textContent).toBe('low waiting: SPY has no current price. ');
  setMinutes({ history: 'loaded', isInterrupted: false });
  await expect.poll(() => container.textContent).toBe('');
});

it('evaluates a new alert on the current price, not on that of the last alert', async () => {
  desk.broker.set({ account, trades });
  root.render(
    <I18nProvider>
      <Alerts />
    </I18nProvider>,
  );
  for (const price of [100, 90]) {
    setMinutes({ history: 'loaded', bars: [{ ...bar, close: price }] });
    const armed = alert(`at ${price}`, 'return { matched: true };');
    writeCopilotAlerts([armed]);
    desk.strategies.set({ alerts: [armed] });
    await expect.poll(() => loadCopilotAlerts()[0]?.firedPrice).toBe(price);
    desk.strategies.set({ alerts: [] });
    await expect.poll(() => container.textContent).toBe('');
  }
});
