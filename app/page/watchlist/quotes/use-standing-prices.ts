import { useEffect } from 'react';
import { useI18n } from '../../foundation/i18n';
import { showBellEntries } from '../../foundation/notifications';
import { useStore } from '../../foundation/store';
import type { Desk } from '../desk/desk';
import type { ListState } from '../desk/states';
import type { WatchlistItem } from '../types';

/** Returns why the row's price stands still, or why it has none. */
export function findPriceProblem(item: WatchlistItem): string | undefined {
  if (item.status === 'error') return item.problem;
  return item.lastPrice === null ? item.snapshotProblem : undefined;
}

/** Returns a text, which compares by value: most price changes change nothing here. */
function describeStandingPrices({ items }: ListState): string {
  const symbols: Record<string, string[]> = {};
  for (const item of items.values()) {
    const problem = findPriceProblem(item);
    if (problem) (symbols[problem] ??= []).push(item.symbol);
  }
  return JSON.stringify(symbols);
}

/** Lists in the bell the symbols that no provider has prices for, by reason. */
export function useStandingPrices({ list }: Desk): void {
  const { t } = useI18n();
  const standing = useStore(list, describeStandingPrices);
  useEffect(() => {
    const entries = Object.entries(JSON.parse(standing) as Record<string, string[]>).map(
      ([reason, symbols]) => ({
        id: reason,
        title: t('watchlist.pricesStandStill', { symbols: symbols.join(', ') }),
        text: reason,
        path: '/watchlist',
      }),
    );
    showBellEntries('prices', entries);
  }, [standing, t]);
  useEffect(() => () => showBellEntries('prices', []), []);
}
