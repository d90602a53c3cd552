import { texts, type Language } from '../foundation/i18n';
import { listArticles, type HelpContent } from './manifest';
import { listSearchEntries, scoreHelpArticle } from './search';

/** Buttons, statuses and titles are short. A longer text explains itself. */
const MAX_LABEL_LENGTH = 30;

const DEFAULT_ARTICLE = '03-using-nimbrel/01-watch-list';

/** The articles about other screens and panels, by the first part of the names of their texts. */
const articleIds: Record<string, string> = {
  aiProviderConfig: '02-the-basics/03-the-ai-copilot',
  briefing: '03-using-nimbrel/07-daily-brief',
  copilot: '02-the-basics/03-the-ai-copilot',
  dailyTrades: '03-using-nimbrel/03-portfolio-and-performance',
  layout: '06-help/02-troubleshooting',
  onboarding: '01-getting-started/02-set-up-and-sign-in',
  portfolio: '03-using-nimbrel/03-portfolio-and-performance',
  realtimeNews: '03-using-nimbrel/05-news-and-alerts',
  settings: '03-using-nimbrel/06-settings',
  strategyLab: '04-strategies/01-strategy-lab',
  strategySignals: '04-strategies/01-strategy-lab',
};

/**
 * Makes the search find each word of the screens: one that no article has leads to the article about
 * its screen.
 */
export function addScreenWords(content: HelpContent, language: Language): void {
  const entries = listSearchEntries(content);
  const isUnknown = (word: string) =>
    entries.every((entry) => scoreHelpArticle(entry, word.toLowerCase()).score === 0);
  const articles = new Map(listArticles(content).map((article) => [article.id, article]));
  for (const [key, entry] of Object.entries(texts)) {
    const text = typeof entry === 'string' ? entry : entry[language];
    if (text.length > MAX_LABEL_LENGTH) continue;
    const words = text.replace(/\{\{.*?\}\}/g, '').match(/[\p{L}'׳״-]+/gu) ?? [];
    const article = articles.get(articleIds[key.split('.')[0]!] ?? DEFAULT_ARTICLE);
    article?.keywords.push(...words.filter(isUnknown));
  }
}
