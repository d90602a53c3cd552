/** What panels of the home screen do to one another. */
import type { OrderEditRequest, OrderPrefill } from '../../trading';
import { loadAccount } from '../broker/account';
import { loadDailyTrades } from '../broker/daily-trades';
import type { Desk } from '../desk/desk';
import type { PanelsState } from '../desk/states';
import { selectSymbol } from '../list/select-symbol';
import { saveRailCollapsed } from '../list/stored-watchlist';

/** The rail comes up again as the user left it. */
export function foldRail({ panels }: Desk, isRailCollapsed: boolean): void {
  panels.set({ isRailCollapsed });
  saveRailCollapsed(isRailCollapsed);
}

/** Brings a panel beside the chart into view. */
export function openRail(desk: Desk, railTab: PanelsState['railTab']): void {
  desk.panels.set({ railTab });
  foldRail(desk, false);
}

/** Puts the words into the copilot's input. The user sends them. */
export function askCopilot(desk: Desk, text: string): void {
  desk.panels.set(({ copilotPrompt }) => ({
    copilotPrompt: { text, key: (copilotPrompt?.key ?? 0) + 1 },
  }));
  openRail(desk, 'copilot');
}

/** Lets the copilot begin with a new strategy. */
export function startStrategyIntro(desk: Desk): void {
  desk.panels.set(({ strategyIntroKey }) => ({ strategyIntroKey: strategyIntroKey + 1 }));
  openRail(desk, 'copilot');
}

/** Lets the copilot take over a portfolio into the demo account. */
export function importPortfolio(desk: Desk): void {
  desk.panels.set(({ portfolioImportKey }) => ({ portfolioImportKey: portfolioImportKey + 1 }));
  openRail(desk, 'copilot');
}

/** Shows the account as it is now. */
export function openPortfolio(desk: Desk): void {
  desk.panels.set({ leftTab: 'portfolio' });
  void loadAccount(desk, { forceRefresh: true });
  void loadDailyTrades(desk, { forceRefresh: true });
}

/** Hands a working order to the ticket, to be changed there. */
export function editOrder(desk: Desk, orderToEdit: OrderEditRequest): void {
  desk.panels.set({ orderToEdit });
  openRail(desk, 'orders');
}

/** Hands a new order to the ticket. The user sends it. */
export function suggestOrder(desk: Desk, orderPrefill: OrderPrefill): void {
  selectSymbol(desk, orderPrefill.symbol);
  desk.panels.set({ orderPrefill });
  openRail(desk, 'orders');
}
