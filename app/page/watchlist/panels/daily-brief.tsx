import { DailyBriefPanel } from '../../ai-panels';
import { nameAccount } from '../../foundation/api';
import { useStore } from '../../foundation/store';
import { computeAccountFigures } from '../../trading';
import { usePositionPrices } from '../broker/position-prices';
import { buildCopilotContext } from '../copilot-context/build-copilot-context';
import { useDesk } from '../desk/desk';
import { askCopilot } from './workspace-actions';

/** Connects the daily brief to the desk. Its figures are those of the account tile. */
export function DailyBrief() {
  const desk = useDesk();
  const { broker, list } = desk;
  const account = useStore(broker, (state) => state.account);
  const { marketPricesBySymbol } = usePositionPrices(desk);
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
      account={nameAccount(account)}
      contextReady={isAccountRead && hasPrices}
      onAskCopilot={(question) => askCopilot(desk, question)}
      portfolioSnapshot={
        account && {
          ...computeAccountFigures(account, marketPricesBySymbol),
          baseCurrency: account.baseCurrency,
        }
      }
    />
  );
}
