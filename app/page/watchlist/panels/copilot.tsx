/** Connects the two copilot panels to the desk. */
import { WatchlistCopilot } from '../../ai-panels';
import { nameAccount } from '../../foundation/api';
import { useStore } from '../../foundation/store';
import { loadBroker } from '../broker/load-broker';
import { findPosition, toListedSymbol } from '../broker/position-prices';
import {
  buildCopilotContext,
  type WatchlistCopilotContext,
} from '../copilot-context/build-copilot-context';
import { useDesk } from '../desk/desk';

function useCopilotHost() {
  const desk = useDesk();
  return {
    chats: desk.chats,
    symbol: useStore(desk.list, (state) => state.selectedSymbol),
    getAccount: () => nameAccount(desk.broker.get().account),
    buildContext: (): WatchlistCopilotContext => buildCopilotContext(desk),
    findQuote: (symbol: string) => desk.list.get().items.get(toListedSymbol(desk, symbol)) ?? null,
    findHeldQuantity: (symbol: string) => {
      const broker = desk.broker.get();
      if (broker.account?.broker !== 'simulation') return null;
      return findPosition(broker, symbol)?.position ?? null;
    },
    onPortfolioImported: () => void loadBroker(desk, { forceRefresh: true }),
    onOpenStrategyLab: () => desk.panels.set({ isStrategyLabOpen: true }),
  };
}

/** The chat in the rail. Prompts sent while the rail is collapsed wait in the desk. */
export function RailCopilot() {
  const { panels } = useDesk();
  const prompt = useStore(panels, (state) => state.copilotPrompt);
  const strategyIntroKey = useStore(panels, (state) => state.strategyIntroKey);
  return (
    <WatchlistCopilot
      {...useCopilotHost()}
      prefillPrompt={prompt?.text}
      prefillPromptKey={prompt?.key}
      strategyIntroKey={strategyIntroKey}
      onKeysUsed={() => panels.set({ copilotPrompt: null, strategyIntroKey: 0 })}
    />
  );
}

/**
 * The full-screen chat for portfolio imports. Mounted from the first import until the screen
 * closes.
 */
export function ImportCopilot() {
  const host = useCopilotHost();
  const launchKey = useStore(useDesk().panels, (state) => state.portfolioImportKey);
  if (launchKey === 0) return null;
  return <WatchlistCopilot {...host} renderInline={false} portfolioImportLaunchKey={launchKey} />;
}
