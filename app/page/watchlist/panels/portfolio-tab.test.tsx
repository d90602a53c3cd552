import '../../styles.css';
import { expect, it, onTestFinished, vi } from 'vitest';
import { page } from 'vitest/browser';
import { normalizeDailyTradesResponse, normalizePositionsResponse } from '../../foundation/api';
import { show } from '../../foundation/fixtures/show';
import { getSelectedQuote } from '../chart-data/selected-quote';
import { createDesk, DeskContext } from '../desk/desk';
import { addSymbol, changeItem } from '../list/list-changes';
import { selectSymbol } from '../list/select-symbol';
import { PortfolioTab } from './portfolio-tab';

it('values a position at its row’s price, even if the broker spells the symbol differently', async () => {
  // A Monday: at weekends there is no daily P&L.
  vi.useFakeTimers({ now: new Date('2026-03-09T15:00:00Z'), toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  const desk = createDesk();
  const held = { symbol: 'BRK.B', position: 100, averageCost: 490, marketPrice: 500 };
  const account = normalizePositionsResponse({ success: true, positions: [held] } as never);
  const trades = normalizeDailyTradesResponse({ success: true } as never);
  desk.broker.set({ account, trades, isAccountLoading: false });
  addSymbol(desk.list, 'BRK-B');
  selectSymbol(desk, 'BRK-B');
  expect(getSelectedQuote(desk).lastPrice).toBe(500);
  selectSymbol(desk, 'SPY');
  const quote = (lastPrice: number) =>
    changeItem(desk.list, 'BRK-B', (item) => ({ ...item, lastPrice, previousClose: 475 }));
  quote(460);

  const host = show(
    <DeskContext value={desk}>
      <PortfolioTab />
    </DeskContext>,
  );
  await expect.element(host).toHaveTextContent('-$3,000');
  quote(450);
  await expect.element(host).toHaveTextContent('-$4,000');
  await expect.element(host).toHaveTextContent('-$2,500');
  await page.getByText('BRK.B').click();
  expect(desk.list.get().selectedSymbol).toBe('BRK-B');
});
