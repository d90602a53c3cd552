import { DailyBriefPanel } from '../../ai-panels';
import { useStore } from '../../foundation/store';
import { buildCopilotContext } from '../copilot-context/build-copilot-context';
import { useDesk } from '../desk/desk';
import { askCopilot } from './workspace-actions';

/** Connects the daily brief to the desk. Quotes don't re-render it. */
export function DailyBrief() {
  const desk = useDesk();
  const { broker, list } = desk;
  const dailyPnL = useStore(broker, ({ account }) => account?.dailyPnL);
  const unrealizedPnL = useStore(broker, ({ account }) => account?.unrealizedPnL);
  const netLiquidation = useStore(broker, ({ account }) => account?.netLiquidation);
  const baseCurrency = useStore(broker, ({ account }) => account?.baseCurrency ?? null);
  const isAccountRead = useStore(broker, (state) => Boolean(state.account ?? state.accountError));
  const hasPrices = useStore(
    list,
    ({ items }) => items.size === 0 || [...items.values()].some(({ lastPrice }) => lastPrice),
  );

  function buildBriefingContext() {
    const { portfolio, positions, watchlist } = buildCopilotContext(desk);
    return { portfolio, positions, watchlist };
  }

  return (
    <DailyBriefPanel
      buildBriefingContext={buildBriefingContext}
      contextReady={isAccountRead && hasPrices}
      onAskCopilot={(question) => askCopilot(desk, question)}
      portfolioSnapshot={{ dailyPnL, unrealizedPnL, netLiquidation, baseCurrency }}
    />
  );
}
