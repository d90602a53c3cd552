import { buildBriefingContext } from '../briefing/briefing-context';
import { createBriefing } from '../briefing/briefing-store';
import { createNews } from '../news/news-store';
import type { ResearchChoices } from './choices';
import { createCompanyData } from './company-data';

/** Agent runs cost time and tokens, so they start only if the user stays on the symbol. */
const BRIEFING_DELAY_MS = 2_000;
/** Then the briefing starts with what has loaded. */
const MAX_BRIEFING_WAIT_MS = 30_000;
const NEWS_DELAY_MS = 3_000;

export type SymbolResearch = ReturnType<typeof startSymbolResearch>;

/**
 * Starts loading everything about a symbol, into stores of its own: a late reply can never reach
 * the next symbol's screen. Aborting `signal` cancels the delayed steps and closes the stream.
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

  const loads = Promise.all([
    company.loadResearchBars(),
    company.loadResearchSnapshot(false),
    company.loadResearchFundamentals(false),
  ]);
  const startBriefing = () => briefing.generateFirstBriefing();
  const timers = [
    setTimeout(() => void loads.then(startBriefing), BRIEFING_DELAY_MS),
    setTimeout(startBriefing, MAX_BRIEFING_WAIT_MS),
    setTimeout(() => void news.loadNewsCatalysts(false, choices.get().newsProvider), NEWS_DELAY_MS),
  ];
  signal.addEventListener('abort', () => timers.forEach(clearTimeout));

  return { symbol, company, briefing, news };
}
