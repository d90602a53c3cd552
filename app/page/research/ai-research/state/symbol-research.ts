import { buildBriefingContext } from '../briefing/briefing-context';
import { createBriefing } from '../briefing/briefing-store';
import { createNews } from '../news/news-store';
import type { ResearchChoices } from './choices';
import { createCompanyData } from './company-data';

/**
 * Agent runs cost time and tokens, so they start only if the user stays on the symbol this long.
 */
const BRIEFING_DELAY_MS = 2_000;
/** After this time the briefing starts with whatever has loaded. */
const MAX_BRIEFING_WAIT_MS = 30_000;
const NEWS_DELAY_MS = 3_000;

export type SymbolResearch = ReturnType<typeof startSymbolResearch>;

/**
 * Starts loading a symbol's data into stores of its own, so that a late reply can't affect the next
 * symbol. Aborting `signal` cancels the delayed steps and closes the stream.
 */
export function startSymbolResearch(symbol: string, choices: ResearchChoices, signal: AbortSignal) {
  const company = createCompanyData(symbol, signal);
  const news = createNews(symbol);
  const briefing = createBriefing({
    symbol,
    choices,
    signal,
    readContext: () => buildBriefingContext(company.store.get(), news.store.get().result),
  });

  const loads = company.loadAll();
  const startBriefing = () => briefing.generateFirstBriefing();
  const timers = [
    setTimeout(() => void loads.then(startBriefing), BRIEFING_DELAY_MS),
    setTimeout(startBriefing, MAX_BRIEFING_WAIT_MS),
    setTimeout(() => void news.loadNewsCatalysts(false, choices.get().newsProvider), NEWS_DELAY_MS),
  ];
  signal.addEventListener('abort', () => timers.forEach(clearTimeout));

  return { symbol, company, briefing, news };
}
