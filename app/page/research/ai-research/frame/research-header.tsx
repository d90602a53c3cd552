/*
 * Lets the user choose a ticker by typing it or by clicking a recent one. Both ways end in the
 * parent's `onSelect`, but only the form reads its answer: a refusal keeps the text and shows an
 * error, a success clears the field. The recent tickers appear only once a symbol is selected.
 */
import { Search } from 'lucide-react';
import { useState } from 'react';
import { Button, TextField } from '../../../foundation/ui';
import { TickerChips } from './ticker-chips';

const MAX_HEADER_CHIPS = 5;

interface ResearchHeaderProps {
  symbol: string | null;
  recentTickers: string[];
  /** Returns false if the text is no valid ticker. */
  onSelect: (text: string) => boolean;
}

/** The page's title, the recent tickers and the search form. */
export function ResearchHeader({ symbol, recentTickers, onSelect }: ResearchHeaderProps) {
  const [searchText, setSearchText] = useState('');
  // Set only by a submit and reset by the next edit, so the error never shows while the user is
  // still typing.
  const [isRefused, setIsRefused] = useState(false);
  // The current symbol is dropped before the cut; otherwise it could take one of the five places.
  const others = recentTickers.filter((ticker) => ticker !== symbol).slice(0, MAX_HEADER_CHIPS);
  return (
    <header className="flex flex-col gap-3">
      <div className="flex flex-wrap items-end justify-between gap-x-6 gap-y-2">
        <div>
          <h1 className="text-xl font-semibold">AI Research</h1>
          <p className="text-muted">
            Deep stock analysis powered by AI — filings, news, and market data in one briefing
          </p>
        </div>
        {symbol && recentTickers.length > 1 && (
          <div className="flex flex-wrap items-center gap-1.5">
            <span className="me-1 text-sm text-muted">Recent</span>
            <TickerChips tickers={others} onSelect={onSelect} />
          </div>
        )}
      </div>
      <form
        role="search"
        className="flex gap-2"
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and reload the page.
          event.preventDefault();
          const isTicker = onSelect(searchText);
          setIsRefused(!isTicker);
          // A refused text stays in the field, so that the user can correct it.
          if (isTicker) setSearchText('');
        }}
      >
        <TextField
          label="Ticker"
          labelHidden
          placeholder="Search any ticker — e.g. NVDA, AAPL, SOXL, TSM..."
          autoComplete="off"
          spellCheck={false}
          value={searchText}
          error={isRefused && 'Enter a US ticker such as AAPL or BRK.B.'}
          onChange={(text) => {
            setSearchText(text);
            setIsRefused(false);
          }}
          className="flex-1"
        />
        <Button
          type="submit"
          tone="primary"
          icon={<Search size={14} />}
          disabled={!searchText.trim()}
        >
          Research
        </Button>
      </form>
    </header>
  );
}
