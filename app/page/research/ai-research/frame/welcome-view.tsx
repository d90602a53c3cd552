/*
 * Fills the page with an introduction: a headline, three feature cards and, for a returning user,
 * the recent tickers. Everything but those tickers is fixed text. A click on a chip passes its
 * ticker to the parent's `onSelect`, and the view itself keeps no state.
 */
import { Building2, Newspaper, Sparkles } from 'lucide-react';
import { TickerChips } from './ticker-chips';

/**
 * `Icon` is capitalised because JSX would take a lower-case name for an HTML tag. The title
 * doubles as the React key, so it must be unique.
 */
const features = [
  {
    Icon: Sparkles,
    title: 'AI Research Briefing',
    text: 'Deep analysis from SEC filings, live prices, and web research — written in seconds.',
  },
  {
    Icon: Newspaper,
    title: 'News & Catalysts',
    text: 'AI-scored news with directional bias, risk flags, and relevance scoring.',
  },
  {
    Icon: Building2,
    title: 'Fundamentals & Filings',
    text: 'Earnings, balance sheet, SEC filings, and analyst targets — all in one place.',
  },
];

interface WelcomeViewProps {
  /**
   * If empty, the whole block is left out with its caption. Unlike the page header, this view
   * shows the complete list without a limit.
   */
  recentTickers: string[];
  onSelect: (ticker: string) => void;
}

export function WelcomeView({ recentTickers, onSelect }: WelcomeViewProps) {
  return (
    <div className="rise-in flex flex-1 flex-col items-center justify-center gap-7 rounded-md border border-line chart-paper p-8">
      <div className="max-w-xl text-center">
        <h2 className="text-3xl font-semibold tracking-tight">
          <span className="text-accent">AI-Powered</span> Stock Research
        </h2>
        <p className="mt-3 text-lg text-soft">
          Enter any ticker to unlock a comprehensive AI analysis — live news scoring, market data,
          analyst targets, and a sourced briefing in seconds.
        </p>
      </div>
      <ul className="grid max-w-4xl gap-3 md:grid-cols-3">
        {features.map(({ Icon, title, text }) => (
          <li key={title} className="rounded-md border border-line bg-card p-4 shadow-card">
            <Icon size={18} className="text-accent" />
            <h3 className="mt-3 font-semibold">{title}</h3>
            <p className="mt-1 text-muted">{text}</p>
          </li>
        ))}
      </ul>
      {recentTickers.length > 0 && (
        <div className="text-center">
          <p className="text-sm text-muted">Pick up where you left off</p>
          <div className="mt-2 flex flex-wrap justify-center gap-1.5">
            <TickerChips tickers={recentTickers} onSelect={onSelect} />
          </div>
        </div>
      )}
    </div>
  );
}
