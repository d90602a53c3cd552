/** Confirmed drafts change only the simulation account, never a broker's. */
import type {
  PortfolioCashDraft,
  PortfolioImportDraft,
  PortfolioRemoveDraft,
} from '../../../../shared/copilot-messages';
import { apiHttp } from '../../../foundation/api';
import { formatMoney, isFigure, type Figure } from '../../../foundation/format';
import type { Translate } from '../../../foundation/i18n';
import type { Copilot } from '../types';
import { appendMessage } from './conversation';
import { confirmDraft } from './drafts';

const CONFIRM_TIMEOUT_MS = 10_000;

export const priceOrNull = (value: Figure): number | null =>
  isFigure(value) && value > 0 ? value : null;

export const formatUsdAmount = (value: Figure): string =>
  isFigure(value) ? formatMoney(value) : '-';

export const toTicker = (symbol: string | null) => symbol?.trim().toUpperCase() ?? '';

export function validatePortfolioImportDraft(
  { positions }: PortfolioImportDraft,
  t: Translate,
): string[] {
  if (positions.length === 0) return [t('copilot.import.problem.noPositions')];
  return positions.flatMap(({ symbol, quantity, averageCost }, index) => {
    const name = symbol?.trim();
    const row = name || t('copilot.import.problem.row', { number: index + 1 });
    return [
      !name && t('copilot.import.problem.symbol'),
      (!isFigure(quantity) || quantity === 0) && t('copilot.import.problem.quantity'),
      priceOrNull(averageCost) === null && t('copilot.import.problem.price'),
    ]
      .filter(Boolean)
      .map((problem) => `${row}: ${problem}`);
  });
}

/** The server drops blank symbols. */
export const validatePortfolioRemoveDraft = (
  { symbols }: PortfolioRemoveDraft,
  t: Translate,
): string[] => (symbols.length > 0 ? [] : [t('copilot.import.problem.noSymbols')]);

export const validatePortfolioCashDraft = (
  { cashBalance }: PortfolioCashDraft,
  t: Translate,
): string[] => (isFigure(cashBalance) ? [] : [t('copilot.import.problem.cash')]);

interface ChangeReply {
  success: boolean;
  error?: string;
  importedCount?: number;
  removedCount?: number;
  cashBalance?: number;
}

interface AccountChange {
  route: string;
  body: object;
  failureText: string;
  describeSuccess: (reply: ChangeReply) => string;
}

/** Always reports the outcome, even if another conversation is open by then. */
function confirmChange(copilot: Copilot, draft: object, change: AccountChange): Promise<void> {
  async function apply(): Promise<void> {
    const reply = await apiHttp.post<ChangeReply>(
      `/api/simulation-broker/${change.route}`,
      { source: 'copilot', ...change.body },
      { timeoutMs: CONFIRM_TIMEOUT_MS },
    );
    if (!reply.success) throw new Error(reply.error);
    const { t, getAccount, onPortfolioImported } = copilot.host.get();
    onPortfolioImported();
    const isOutOfSight = (getAccount()?.broker ?? 'simulation') !== 'simulation';
    const note = isOutOfSight ? `\n\n${t('copilot.import.successBrokerNote')}` : '';
    appendMessage(copilot, 'assistant', change.describeSuccess(reply) + note);
  }
  return confirmDraft(copilot, draft, { apply, failureText: change.failureText });
}

export function confirmPortfolioImport(copilot: Copilot, draft: PortfolioImportDraft) {
  const { t, findQuote } = copilot.host.get();
  const positions = draft.positions.map(({ symbol, quantity, averageCost }) => {
    const quote = findQuote(toTicker(symbol));
    return {
      symbol: toTicker(symbol),
      quantity,
      averageCost,
      marketPrice: priceOrNull(quote?.lastPrice),
      previousClose: priceOrNull(quote?.previousClose),
    };
  });
  return confirmChange(copilot, draft, {
    route: 'import-portfolio',
    body: { positions, cashBalance: draft.cashBalance ?? undefined },
    failureText: 'Portfolio import failed.',
    describeSuccess: ({ importedCount }) =>
      t('copilot.import.success', { count: importedCount ?? positions.length }),
  });
}

export function confirmPortfolioRemoval(copilot: Copilot, draft: PortfolioRemoveDraft) {
  const { t } = copilot.host.get();
  return confirmChange(copilot, draft, {
    route: 'remove-positions',
    body: { symbols: draft.symbols.map(toTicker) },
    failureText: 'Portfolio removal failed.',
    describeSuccess: ({ removedCount }) =>
      t('copilot.import.removeSuccess', { count: removedCount ?? draft.symbols.length }),
  });
}

export function confirmPortfolioCash(copilot: Copilot, draft: PortfolioCashDraft) {
  const { t } = copilot.host.get();
  return confirmChange(copilot, draft, {
    route: 'set-cash',
    body: { cashBalance: draft.cashBalance },
    failureText: 'Cash update failed.',
    describeSuccess: ({ cashBalance }) =>
      t('copilot.import.cashSuccess', { cash: formatUsdAmount(cashBalance ?? draft.cashBalance) }),
  });
}
