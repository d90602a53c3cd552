import { useLayoutEffect, useState } from 'react';
import { useNavigate, useParams } from 'react-router';
import { isShareTicker, replaceSlash } from '../../../../shared/symbols';
import { createStore, useStore } from '../../../foundation/store';
import type { ResearchTabId } from '../types';
import { createResearchChoices } from './choices';
import { readRecentTickers, rememberRecentTicker } from './preferences';
import { startSymbolResearch, type SymbolResearch } from './symbol-research';

interface View {
  research: SymbolResearch | null;
  tab: ResearchTabId;
}

/** The page's state from mount to unmount. The URL selects the symbol. */
export function useResearch() {
  const navigate = useNavigate();
  const [choices] = useState(createResearchChoices);
  const [recentTickers, setRecentTickers] = useState(readRecentTickers);
  const [view] = useState(() => createStore<View>({ research: null, tab: 'overview' }));
  const { research, tab } = useStore(view);

  // Without a symbol in the URL, the current one stays.
  const addressSymbol = useParams().symbol?.toUpperCase();
  const symbol = addressSymbol ?? research?.symbol;
  const newsProvider = useStore(choices, (state) => state.newsProvider);

  // A layout effect, so that the welcome view doesn't flash. A new news agent also reloads.
  useLayoutEffect(() => {
    if (!symbol) return;
    const controller = new AbortController();
    view.set({
      research: startSymbolResearch(symbol, choices, controller.signal),
      tab: 'overview',
    });
    return () => controller.abort();
  }, [symbol, newsProvider, choices, view]);

  /** Returns false if the text is no valid ticker. */
  function selectResearchSymbol(text: string): boolean {
    const ticker = replaceSlash(text.trim().toUpperCase());
    if (!isShareTicker(ticker)) return false;
    setRecentTickers(rememberRecentTicker(ticker, recentTickers));
    void navigate(`/ai-research/${encodeURIComponent(ticker)}`, {
      replace: ticker === addressSymbol,
    });
    return true;
  }

  const setTab = (id: ResearchTabId) => view.set({ tab: id });

  return { research, choices, recentTickers, tab, setTab, selectResearchSymbol };
}
