import { useMemo } from 'react';
import { useNavigate } from 'react-router';
import { isCryptoPair } from '../../../shared/symbols';
import { WatchlistSnapshotPanel } from '../../ai-panels';
import { useStore } from '../../foundation/store';
import { useSelectedQuote } from '../chart-data/selected-quote';
import { dayBarsOf, readSessionPrices, sumVolume } from '../chart-data/session-figures';
import { computeStockPulse } from '../chart-data/stock-pulse';
import { buildCopilotContext } from '../copilot-context/build-copilot-context';
import { useDesk } from '../desk/desk';
import { currentTradingDate, lastCompletedSessionDate } from '../market-day';

export function Snapshot({ symbol }: { symbol: string }) {
  const desk = useDesk();
  const navigate = useNavigate();
  const quote = useSelectedQuote(desk);
  const bars = useStore(desk.chart, (chart) => dayBarsOf(chart, symbol));
  const session = useMemo(() => readSessionPrices(symbol, bars), [symbol, bars]);
  return (
    <WatchlistSnapshotPanel
      {...quote}
      symbol={symbol}
      volume={sumVolume(bars)}
      isDayOver={!isCryptoPair(symbol) && currentTradingDate(symbol) === lastCompletedSessionDate()}
      sessionOpen={session?.open}
      sessionHigh={session?.high}
      sessionLow={session?.low}
      aiView={computeStockPulse(bars, quote.lastPrice, quote.changePercent)}
      buildContext={() => buildCopilotContext(desk)}
      onViewFullFundamentals={() => void navigate(`/ai-research/${encodeURIComponent(symbol)}`)}
    />
  );
}
