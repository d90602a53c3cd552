/*
 * Turns the tool calls of one answer into cards, such as an alert draft, a chart request or a
 * proposal to start a strategy. The table `tools` has a function for each tool name, which hands
 * the loose arguments to a helper and throws if they can't be used. The loop awaits one call at a
 * time and records its card or its error under the call's id. The summary fields are then derived
 * from those cards. Calls share state through `draftIds`, so their order matters.
 */
import { validateWatchlistCopilotAlertCode } from '../../shared/alert-code';
import type {
  CopilotCard,
  CopilotToolResult,
  PortfolioIntent,
} from '../../shared/copilot-messages';
import { errorMessage, InvalidInputError } from '../../shared/errors';
import type { CopilotToolName, KnownToolCall } from '../turns';
import type { CopilotContext } from '../types';
import {
  normalizeToolPortfolioCashDraft,
  normalizeToolPortfolioImportDraft,
  normalizeToolPortfolioRemoveDraft,
  normalizeWatchlistCopilotAlertDraft,
  normalizeWatchlistCopilotChartRequest,
  type ToolArguments,
} from './drafts';
import { draftStrategy, proposeStart, proposeStop, type DraftIds } from './strategy-tools';

interface Turn {
  context: CopilotContext;
  generatedAt: string;
  /**
   * Filled by `create_strategy_draft` and read by `deploy_strategy`.
   */
  draftIds: DraftIds;
}

/**
 * Returning `never` lets this stand after `??`, so that the draft on the left is known not to be
 * null.
 */
function fail(message: string): never {
  throw new InvalidInputError(message);
}

type Tool = (args: ToolArguments, turn: Turn) => CopilotCard | Promise<CopilotCard>;

/**
 * The `Record` type makes a tool name without an entry here a type error.
 */
const tools: Record<CopilotToolName, Tool> = {
  create_informational_alert_draft(args, { context }) {
    // Agents may nest the draft under its name or pass its fields directly. Both are accepted.
    const draft =
      normalizeWatchlistCopilotAlertDraft(args['alertDraft'] || args, context) ??
      fail('Alert draft arguments were not usable.');
    // Checks the code of the finished draft, which is the text the user gets to confirm, not the
    // raw argument.
    const finding = validateWatchlistCopilotAlertCode(draft.code);
    return finding ? fail(finding) : { type: 'alertDraft', draft };
  },
  draft_simulation_portfolio_import(args) {
    const draft =
      normalizeToolPortfolioImportDraft(args) ??
      fail('Portfolio import draft arguments were not usable.');
    return { type: 'portfolioImportDraft', draft };
  },
  remove_simulation_portfolio_positions(args) {
    const draft =
      normalizeToolPortfolioRemoveDraft(args) ??
      fail('Portfolio removal draft arguments were not usable.');
    return { type: 'portfolioRemoveDraft', draft };
  },
  set_simulation_cash(args) {
    const draft =
      normalizeToolPortfolioCashDraft(args) ?? fail('Cash draft arguments were not usable.');
    return { type: 'portfolioCashDraft', draft };
  },
  render_chart(args, { context }) {
    const request =
      normalizeWatchlistCopilotChartRequest(args, context) ??
      fail('Chart request is missing a symbol.');
    return { type: 'chartRequest', request };
  },
  async create_strategy_draft(args, { context, generatedAt, draftIds }) {
    const drafted = await draftStrategy(args, context, draftIds);
    // A proposal has an `action`; a strategy that was saved at once has none.
    return 'action' in drafted
      ? { type: 'strategyRunDraft', draft: drafted }
      : { type: 'strategyLabResult', result: { ...drafted, detectedAt: generatedAt } };
  },
  deploy_strategy: (args, { draftIds }) => ({
    type: 'strategyRunDraft',
    draft: proposeStart(args, draftIds),
  }),
  // Doesn't consult `draftIds`, so it needs the strategy's actual id.
  undeploy_strategy: (args) => ({ type: 'strategyRunDraft', draft: proposeStop(args) }),
};

/**
 * Cards without a `readyToConfirm`, such as chart requests and saved strategies, count as ready.
 */
const needsReview = (card: CopilotCard) =>
  'draft' in card && 'readyToConfirm' in card.draft && !card.draft.readyToConfirm;

const portfolioIntents: Partial<Record<CopilotCard['type'], PortfolioIntent>> = {
  portfolioImportDraft: 'import_positions',
  portfolioRemoveDraft: 'remove_positions',
  portfolioCashDraft: 'set_cash',
};

/**
 * Runs the calls one after the other. Continues after a failed one. Besides the results, returns
 * the last card of each type in a field of its own.
 */
export async function dispatchWatchlistCopilotToolCalls({
  toolCalls,
  ...request
}: Omit<Turn, 'draftIds'> & { toolCalls: KnownToolCall[] }) {
  const turn: Turn = { ...request, draftIds: new Map() };
  const toolResults: CopilotToolResult[] = [];
  for (const { id: toolCallId, name, arguments: args } of toolCalls) {
    // Inside the loop, so that an error ends just this call. Running the calls in parallel would
    // break a start that follows its draft, as the id might not be in `draftIds` yet.
    try {
      const artifact = await tools[name](args, turn);
      const status = needsReview(artifact) ? 'needs_review' : 'ready';
      toolResults.push({ toolCallId, name, status, artifact });
    } catch (cause) {
      const error = errorMessage(cause, 'Tool execution failed.');
      toolResults.push({ toolCallId, name, status: 'failed', artifact: null, error });
    }
  }
  // Failed calls have a null artifact, which becomes an empty list and so disappears.
  const cards = toolResults.flatMap(({ artifact }) => artifact ?? []);
  const lastCard = <T extends CopilotCard['type']>(type: T) =>
    cards.findLast((card): card is Extract<CopilotCard, { type: T }> => card.type === type);
  // Cards without a portfolio intent are skipped, so a chart request after a cash draft still
  // leaves "set_cash".
  return {
    toolResults,
    portfolioIntent:
      cards.map(({ type }) => portfolioIntents[type]).findLast(Boolean) ?? 'question',
    portfolioImportDraft: lastCard('portfolioImportDraft')?.draft ?? null,
    portfolioRemoveDraft: lastCard('portfolioRemoveDraft')?.draft ?? null,
    portfolioCashDraft: lastCard('portfolioCashDraft')?.draft ?? null,
    alertDraft: lastCard('alertDraft')?.draft ?? null,
    chartRequest: lastCard('chartRequest')?.request ?? null,
    strategyLabResult: lastCard('strategyLabResult')?.result ?? null,
  };
}
