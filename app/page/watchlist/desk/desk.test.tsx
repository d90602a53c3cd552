import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { useStore } from '../../foundation/store';
import { addSymbol, changeItem } from '../list/list-changes';
import { createDesk, DeskContext, useDesk } from './desk';
import { showScreen } from './show-screen';
import { initialChart } from './states';

/** Renders, in order. */
const renders: string[] = [];

function Row({ symbol }: { symbol: string }) {
  const price = useStore(useDesk().list, ({ items }) => items.get(symbol)?.lastPrice);
  renders.push(`${symbol} ${price}`);
  return <li>{price}</li>;
}

function List() {
  const symbols = useStore(useDesk().list, (list) => list.symbols);
  renders.push('list');
  return symbols.map((symbol) => <Row key={symbol} symbol={symbol} />);
}

beforeEach(() => {
  localStorage.clear();
  sessionStorage.clear();
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
});
afterEach(() => vi.unstubAllGlobals());

it('re-renders only the row whose price has changed', () => {
  const desk = createDesk();
  const place = document.createElement('ul');
  const root = createRoot(place);
  act(() =>
    root.render(
      <DeskContext value={desk}>
        <List />
      </DeskContext>,
    ),
  );
  renders.length = 0;
  act(() => changeItem(desk.list, 'SPY', (item) => ({ ...item, lastPrice: 500 })));
  expect(renders).toEqual(['SPY 500']);
  expect(place.textContent).toBe('500');
  act(() => changeItem(desk.list, 'SPY', (item) => ({ ...item, volume: 7 })));
  expect(renders).toHaveLength(1);
  act(() => addSymbol(desk.list, 'AMD'));
  expect(renders).toContain('list');
  expect(place.children).toHaveLength(4);
  act(() => root.unmount());
});

it('drops old prices and open panels when the user leaves the screen, and keeps the view', () => {
  const desk = createDesk();
  const leave = showScreen(desk);
  desk.chart.set({ barSize: '5 mins', type: 'line', date: '2026-01-05' });
  desk.comparison.set({ symbol: 'QQQ', color: '#123456', previousClose: 7 });
  desk.panels.set({ leftTab: 'portfolio', railTab: 'orders', isStrategyLabOpen: true });
  changeItem(desk.list, 'SPY', (item) => ({ ...item, lastPrice: 500, previousClose: 490 }));
  leave();
  expect(desk.connection.get().isShown).toBe(false);
  expect(desk.chart.get()).toEqual({ ...initialChart, barSize: '5 mins', type: 'line' });
  expect(desk.comparison.get()).toMatchObject({ symbol: 'QQQ', previousClose: null });
  expect(desk.panels.get()).toMatchObject({
    leftTab: 'portfolio',
    railTab: 'orders',
    isStrategyLabOpen: false,
  });
  const row = desk.list.get().items.get('SPY');
  expect(row).toMatchObject({ lastPrice: null, previousClose: 490 });
});
