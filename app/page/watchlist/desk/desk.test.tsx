import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { useStore } from '../../foundation/store';
import { addSymbol, changeItem } from '../list/list-changes';
import { createDesk, DeskContext, useDesk } from './desk';
import { saveViewChoices } from './view-choices';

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

it('restores the user’s view choices on the next visit', () => {
  const desk = createDesk();
  const stop = saveViewChoices(desk);
  desk.chart.set({ barSize: '5 mins', type: 'line' });
  desk.comparison.set({ symbol: 'QQQ', color: '#123456' });
  desk.panels.set({ leftTab: 'portfolio', railTab: 'snapshot' });
  stop();
  const next = createDesk();
  expect(next.chart.get()).toMatchObject({ barSize: '5 mins', type: 'line', bars: [] });
  expect(next.comparison.get()).toMatchObject({ symbol: 'QQQ', color: '#123456' });
  expect(next.panels.get()).toMatchObject({ leftTab: 'portfolio', railTab: 'snapshot' });

  sessionStorage.watchlist_view_choices = '{"barSize":7,"chartType":"x","railTab":null}';
  expect(createDesk().chart.get()).toMatchObject({ barSize: '1 min', type: 'candle' });
});
