import { validateWatchlistCopilotAlertCode } from '../../shared/alert-code';
import type {
  CopilotAnswer,
  CopilotCard,
  CopilotToolResult,
  StrategyRunDraft,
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

type DraftField = Extract<keyof CopilotAnswer, `${string}Draft`>;

/** Each field contains the result of the last successful call of its tool. */
type CopilotToolDispatchResult = Pick<
  CopilotAnswer,
  DraftField | 'portfolioIntent' | 'chartRequest' | 'strategyLabResult' | 'toolResults'
>;

interface ToolOutcome extends Pick<CopilotToolResult, 'status' | 'artifact'> {
  fields: Partial<CopilotToolDispatchResult>;
}

interface Turn {
  context: CopilotContext;
  generatedAt: string;
  draftIds: DraftIds;
}

function fail(message: string): never {
  throw new InvalidInputError(message);
}

function offerDraft(
  card: Extract<CopilotCard, { type: DraftField }>,
  fields: ToolOutcome['fields'] = {},
): ToolOutcome {
  return {
    status: card.draft.readyToConfirm ? 'ready' : 'needs_review',
    artifact: card,
    fields: { ...fields, [card.type]: card.draft },
  };
}

const offerRun = (draft: StrategyRunDraft): ToolOutcome => ({
  status: 'ready',
  artifact: { type: 'strategyRunDraft', draft },
  fields: {},
});

type Tool = (args: ToolArguments, turn: Turn) => ToolOutcome | Promise<ToolOutcome>;

const tools: Record<CopilotToolName, Tool> = {
  create_informational_alert_draft(args, { context }) {
    const draft =
      normalizeWatchlistCopilotAlertDraft(args['alertDraft'] || args, context) ??
      fail('Alert draft arguments were not usable.');
    const finding = validateWatchlistCopilotAlertCode(draft.code);
    return finding ? fail(finding) : offerDraft({ type: 'alertDraft', draft });
  },
  draft_simulation_portfolio_import(args) {
    const draft =
      normalizeToolPortfolioImportDraft(args) ??
      fail('Portfolio import draft arguments were not usable.');
    return offerDraft(
      { type: 'portfolioImportDraft', draft },
      { portfolioIntent: 'import_positions' },
    );
  },
  remove_simulation_portfolio_positions(args) {
    const draft =
      normalizeToolPortfolioRemoveDraft(args) ??
      fail('Portfolio removal draft arguments were not usable.');
    return offerDraft(
      { type: 'portfolioRemoveDraft', draft },
      { portfolioIntent: 'remove_positions' },
    );
  },
  set_simulation_cash(args) {
    const draft =
      normalizeToolPortfolioCashDraft(args) ?? fail('Cash draft arguments were not usable.');
    return offerDraft({ type: 'portfolioCashDraft', draft }, { portfolioIntent: 'set_cash' });
  },
  render_chart(args, { context }) {
    const request =
      normalizeWatchlistCopilotChartRequest(args, context) ??
      fail('Chart request is missing a symbol.');
    return {
      status: 'ready',
      artifact: { type: 'chartRequest', request },
      fields: { chartRequest: request },
    };
  },
  async create_strategy_draft(args, { context, generatedAt, draftIds }) {
    const drafted = await draftStrategy(args, context, draftIds);
    if ('action' in drafted) return offerRun(drafted);
    const result = { ...drafted, detectedAt: generatedAt };
    return {
      status: 'ready',
      artifact: { type: 'strategyLabResult', result },
      fields: { strategyLabResult: result },
    };
  },
  deploy_strategy: (args, { draftIds }) => offerRun(proposeStart(args, draftIds)),
  undeploy_strategy: (args) => offerRun(proposeStop(args)),
};

/** Runs the calls one after the other. Continues after a failed one. */
export async function dispatchWatchlistCopilotToolCalls({
  toolCalls,
  ...request
}: Omit<Turn, 'draftIds'> & { toolCalls: KnownToolCall[] }): Promise<CopilotToolDispatchResult> {
  const turn: Turn = { ...request, draftIds: new Map() };
  const result: CopilotToolDispatchResult = {
    toolResults: [],
    portfolioIntent: 'question',
    portfolioImportDraft: null,
    portfolioRemoveDraft: null,
    portfolioCashDraft: null,
    alertDraft: null,
    chartRequest: null,
    strategyLabResult: null,
  };
  for (const { id: toolCallId, name, arguments: args } of toolCalls) {
    try {
      const { fields, ...outcome } = await tools[name](args, turn);
      Object.assign(result, fields);
      result.toolResults.push({ toolCallId, name, ...outcome });
    } catch (cause) {
      const error = errorMessage(cause, 'Tool execution failed.');
      result.toolResults.push({ toolCallId, name, status: 'failed', artifact: null, error });
    }
  }
  return result;
}
