/*
 * Renders the panel in a real browser and compares the text it shows. The hooks and show() share
 * one React root per test, and show() supplies a live price of 101 for AAPL alone, from which the
 * expected gains follow.
 */
import '../styles.css';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { page } from 'vitest/browser';
import type { AccountReply } from '../../shared/broker-records';
import { normalizePositionsResponse } from '../foundation/api';
import { I18nProvider } from '../foundation/i18n';
import { AccountOverviewPanel } from './account-overview-panel';

let root: Root;
beforeEach(() => {
  root = createRoot(document.body.appendChild(document.createElement('div')));
});
// Without this, the text of earlier tests would stay on the page and be matched by later ones.
afterEach(() => root.unmount());

/**
 * The gain at arrival is set aside before the reply is normalized and added to the resulting view.
 * The cast lets a case list just the fields it needs.
 */
const read = ({ gainAtArrival, ...account }: { gainAtArrival?: number }) => ({
  ...normalizePositionsResponse({ success: true, ...account } as AccountReply),
  gainAtArrival,
});

/**
 * A second call within a test updates the same panel, so its state survives.
 */
function show(account: object | null, externalSnapshotError: string | null = null) {
  root.render(
    <I18nProvider>
      <AccountOverviewPanel
        externalSnapshot={account && read(account)}
        externalSnapshotError={externalSnapshotError}
        marketPricesBySymbol={{ AAPL: 101 }}
      />
    </I18nProvider>,
  );
}

const held = { symbol: 'MSFT', position: 1 };
/**
 * Amount and percentage are neighbouring spans, so their texts join without a space.
 */
const dailyPnL = () => page.getByText(/^[+-]?\$.*%$/);

// With 10 shares, the step from 99 to 101 is a gain of 20. Added to a reported -10 it gives 10, on
// a starting value of 1030 - 10 = 1020: 0.98%. A live report of 10 stays 10, or becomes 10 + (20 -
// 5) = 25 if 5 of the gain was there at arrival. In the first case the starting value is 0, hence
// 0.00%.
it.each([
  [
    'the sum of its positions',
    {
      positions: [{ ...held, dailyPnL: 120 }, { ...held, dailyPnL: -20 }, held],
      netLiquidation: 100,
    },
    '+$100.000.00%',
  ],
  [
    'the change of its net value',
    { netLiquidation: 100_000, priorDayNetLiquidation: 99_000 },
    '+$1.00K+1.01%',
  ],
  [
    'the live prices of its positions',
    {
      positions: [{ symbol: 'aapl', position: 10, marketPrice: 99 }],
      netLiquidation: 1010,
      dailyPnL: -10,
    },
    '+$10.00+0.98%',
  ],
  [
    'a live report, which already includes the live prices',
    {
      positions: [{ symbol: 'AAPL', position: 10, marketPrice: 99 }],
      netLiquidation: 990,
      dailyPnL: 10,
      dailyPnLSource: 'live',
    },
    '+$10.00+1.00%',
  ],
  [
    'a live report and the prices since',
    {
      positions: [{ symbol: 'AAPL', position: 10, marketPrice: 99 }],
      netLiquidation: 990,
      dailyPnL: 10,
      dailyPnLSource: 'live',
      gainAtArrival: 5,
    },
    '+$25.00+2.54%',
  ],
  ['a reported loss', { netLiquidation: 97_500, dailyPnL: -2_500 }, '-$2.50K-2.50%'],
])('computes the daily P&L from %s', async (_name, account, expected) => {
  show(account);
  await expect.element(dailyPnL()).toHaveTextContent(expected);
});

it('shows the amounts in the currency of the account', async () => {
  const positions = [{ symbol: 'AAPL', position: 10, marketPrice: 99 }];
  // The position's live gain of $20 isn't added: without a dollar rate, computeLiveGain counts it
  // as 0.
  show({ baseCurrency: 'ILS', positions, netLiquidation: 97_500, dailyPnL: -2_500 });
  await expect.element(page.getByText('-₪2.50K')).toBeVisible();
  await expect.element(page.getByTitle('₪97,500.00')).toBeVisible();
  expect(page.getByText('$').elements()).toHaveLength(0);
});

it('shows no daily P&L for Alpaca, where a deposit would count as profit', async () => {
  // The position's own result of 5 must not be used as a substitute either.
  show({ broker: 'alpaca', netLiquidation: 110_000, positions: [{ ...held, dailyPnL: 5 }] });
  await expect.element(page.getByText('—', { exact: true })).toBeVisible();
});

it('shows the connection error only while there is no snapshot yet', async () => {
  show(null, 'Not connected');
  await expect.element(page.getByRole('alert')).toHaveTextContent('Not connected');
  show({ netLiquidation: 1_500_000, cashBalance: 950 });
  await expect.element(page.getByText('$1.50M')).toBeVisible();
  // The snapshot goes away again, but the panel keeps the figures of the previous call and hides
  // the error.
  show(null, 'Not connected');
  await expect.element(page.getByText('$950.00')).toBeVisible();
  expect(page.getByRole('alert').elements()).toHaveLength(0);
});
