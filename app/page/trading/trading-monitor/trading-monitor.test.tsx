import '../../styles.css';
import { flushSync } from 'react-dom';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { page } from 'vitest/browser';
import { TradingMonitor } from './trading-monitor';

const day = (date: string, netPnl: number, aggregatedTrades: number) => ({
  date,
  netPnl,
  aggregatedTrades,
});
const fill = (
  second: number,
  side: string,
  absQuantity: number,
  price: number,
  netPnl: number,
) => ({
  tradeId: `${second}`,
  symbol: 'AAPL',
  side,
  absQuantity,
  price,
  netPnl,
  dateTime: `2026-03-05 10:00:0${second}`,
  timestamp: 1_772_722_800_000 + second * 1000,
});
const broker = { broker: 'simulation', brokerLabel: 'Simulation Demo' };

const march = {
  ...broker,
  month: '2026-03',
  monthLabel: 'March 2026',
  previousMonth: '2026-02',
  nextMonth: null,
  availableMonths: ['2026-03', '2026-02'],
  totals: {
    netPnl: 1234.5,
    grossPnl: 1240,
    commissions: -5.5,
    closingTrades: 3,
    winRate: 66.666,
    avgWinner: 700,
    avgLoser: -165.5,
    riskPerTrade: 55.17,
    riskPercent: 1.5,
    averagePositionSize: 3678,
    averagePositionShares: 20.4,
    bestTrade: 1250,
    worstTrade: -165.5,
  },
  daily: [day('2026-03-02', 1250, 1), day('2026-03-04', -165.5, 2), day('2026-03-05', 150, 1)],
};
const thursday = {
  ...broker,
  date: '2026-03-05',
  symbol: 'ALL',
  availableSymbols: ['ALL', 'AAPL'],
  updatedAt: '2026-03-05T21:00:00Z',
  warnings: ['Export the report again.'],
  symbolSummary: {
    realizedPnl: 150,
    netPnl: 150,
    commissions: -1,
    winRate: 40,
    avgTradePnl: 75,
    bestTrade: 1250,
    worstTrade: -12.5,
  },
  symbolOverview: [
    { symbol: 'AAPL', netPnl: 150, totalExecutions: 3, winRate: 66.6, avgTradePnl: -50 },
  ],
  trades: [
    fill(0, 'BUY', 1000, 10, 0),
    fill(2, 'BUY', 3000, 10.4, 0),
    fill(9, 'SELL', 4000.4, 0.1234, 150),
  ],
};
const bars = ['14:30', '14:31', '14:31'].map((time, index) => ({
  date: `2026-03-05T${time}:00Z`,
  open: 10,
  high: 12,
  low: 9,
  close: 10 + index,
}));

/** The server's replies by the last segment of the path. */
let replies: Record<string, unknown>;
let root: Root;

beforeEach(() => {
  const chart = { success: true, data: bars, barSize: '1 min' };
  replies = { summary: thursday, monthly: march, sync: {}, AAPL: chart };
  vi.spyOn(console, 'error').mockReturnValue();
  vi.stubGlobal('fetch', async (address: string) => {
    const { pathname, searchParams } = new URL(address, location.href);
    const reply = replies[pathname.split('/').at(-1)!];
    if (!reply) return new Response('', { status: 500 });
    const symbol = searchParams.get('symbol');
    return Response.json(symbol ? { ...reply, symbol } : reply);
  });
});
afterEach(() => {
  root.unmount();
  document.body.replaceChildren();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

function open() {
  root = createRoot(document.body.appendChild(document.createElement('div')));
  flushSync(() => root.render(<TradingMonitor />));
}

const textOf = (role: 'region' | 'table', name: string) =>
  page.getByRole(role, { name, exact: true }).element().textContent;

/** The values of all description lists by their labels. */
function figures(): Record<string, string> {
  const entries = [...document.querySelectorAll('dt')].map(({ parentElement }) => {
    const [name = '', ...values] = [...parentElement!.children].map((one) => one.textContent);
    return [name, values.join(' | ')] as const;
  });
  return Object.fromEntries(entries);
}

describe('trading monitor', () => {
  it('shows the month, the day and its executions', async () => {
    open();
    expect(page.getByText('Loading trading performance…').element()).toBeVisible();
    await expect.element(page.getByText('+$1,234.50')).toBeVisible();
    expect(
      page.getByText('Trades may be missing. Export the report again.').element(),
    ).toBeVisible();
    expect(textOf('region', 'March 2026')).toContain(
      ['Net P&L+$1,234.50', '3 closed trades', '66.7% win', '2 green', '1 red'].join(''),
    );
    expect(figures()).toMatchObject({
      'Gross P&L': '$1,240.00',
      'Avg Loser': '-$165.50',
      'Risk / Trade': '$55.17 | 1.5%',
      'Avg Position': '$3,678.00 | 20 sh',
      'Worst Trade': '-$165.50',
      'Win Rate': '40.0%',
      'Best / Worst': '$1.3k / -$13',
      Commissions: '-$1.00',
    });
    const cell = (text: string) => page.getByRole('button', { name: text, exact: true });
    await expect.element(cell('2 +$1.3k $1,250.00 1 execution')).toBeVisible();
    await expect.element(cell('4 -$166 -$165.50 2 executions')).toBeVisible();
    await expect.element(cell('3 No trades')).toBeEnabled();
    expect(textOf('table', 'Symbol Overview')).toContain('AAPL$150367%-$50');

    const executions = page.getByRole('table', { name: 'Executions' });
    await expect.element(executions).toHaveTextContent('10:00:022 fills · 2.0sAAPLBUY4,000$10.30');
    await expect.element(executions).toHaveTextContent('SELL4,000.4$0.1234+$150.00');
    await page.getByLabelText('Aggregate fills').click();
    await expect.element(page.getByText('Executions (3)')).toBeVisible();
    expect(executions.element().textContent).not.toContain('fills');
  });

  it('charts the day of the selected symbol, and opens the full chart page', async () => {
    const openWindow = vi.spyOn(window, 'open').mockReturnValue(null);
    open();
    await expect.element(page.getByText('Executions (2)')).toBeVisible();
    await expect.poll(() => document.querySelector('section canvas')).not.toBeNull();
    await page.getByLabelText('Symbol', { exact: true }).selectOptions('AAPL');
    const chart = page.getByRole('region', { name: 'AAPL on' });
    await expect.element(chart).toHaveTextContent('1 min · Market data');
    // The reply has the second bar twice; the later one counts.
    await vi.waitFor(async () => {
      await chart.getByRole('table').hover({ position: { x: 600, y: 100 } });
      expect(chart.element().textContent).toMatch(/9:31.*O \$10\.00H \$12\.00L \$9\.00C \$12\.00/);
    });
    await chart.getByRole('button', { name: 'Full screen' }).click();
    expect(openWindow.mock.calls[0]?.[0]).toBe('/chart?symbol=AAPL&date=2026-03-05');
  });

  it('shows placeholders when there are no trades at all', async () => {
    const nothing = { symbolSummary: null, symbolOverview: [], trades: [], availableSymbols: [] };
    replies['summary'] = { ...thursday, ...nothing, date: null, symbol: null, updatedAt: null };
    open();
    await expect.element(page.getByText('Calendar · Select Month')).toBeVisible();
    expect(figures()).toMatchObject({
      'Gross P&L': '$0.00',
      'Avg Loser': '$0.00',
      'Risk / Trade': '$0.00 | —',
      'Avg Position': '$0.00 | 0 sh',
      'Day:': '—',
    });
    for (const text of ['— win', 'Not enough days yet', 'No symbols', 'No symbols traded.']) {
      await expect.element(page.getByText(text, { exact: true })).toBeInTheDocument();
    }
    await expect.element(page.getByRole('button', { name: 'Previous month' })).toBeDisabled();
  });

  it('stays usable after a server error, and recovers with a sync', async () => {
    replies['summary'] = null;
    open();
    await expect.element(page.getByRole('alert')).toHaveTextContent('Unable to load trading');
    replies['summary'] = thursday;
    await page.getByRole('button', { name: 'Sync Trades' }).click();
    await expect.element(page.getByText('+$1,234.50')).toBeVisible();
    expect(page.getByRole('alert').elements()).toEqual([]);
  });
});
