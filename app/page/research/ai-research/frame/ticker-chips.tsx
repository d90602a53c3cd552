/*
 * Renders one button per ticker; the ticker is the key, so duplicates must be removed beforehand.
 */
import { Button } from '../../../foundation/ui';

export function TickerChips(props: { tickers: string[]; onSelect: (ticker: string) => void }) {
  return props.tickers.map((ticker) => (
    <Button key={ticker} size="small" onClick={() => props.onSelect(ticker)}>
      {ticker}
    </Button>
  ));
}
