/** Describes the app's tools to the agent. The code in `tools/` parses these arguments. */
import { DEFAULT_ALERT_WEEKS } from '../../shared/alert-lifetime';
import { WATCHLIST_COPILOT_TOOL_NAMES, type CopilotToolName } from '../turns';

/**
 * The Record type ties this table to the tool names: a tool without a description, or a misspelled
 * key, fails the type check. TOOL_CONTRACT puts each text after "- name: ", which is why the
 * descriptions start in lower case and read on from the name, as in "- render_chart: when the user
 * asks to show…". The argument names inside the strings are not type-checked, so a renamed
 * argument has to be changed here by hand or agents will go on sending the old one.
 */
const toolDescriptions: Record<CopilotToolName, string> = {
  create_informational_alert_draft:
    'only when the user asks to create, set, draft, watch or be notified by an informational alert. Arguments: symbol, title, triggerSummary, timeframe, requiredConditions, idealConditions, code, warnings, readyToConfirm, expiresAt. The result is a one-shot draft that the user arms later.',
  draft_simulation_portfolio_import:
    'when the user asks to add, import or update Simulation positions, or gives portfolio text or a screenshot to preview. Arguments: positions [{symbol, quantity, averageCost, warnings}], optional cashBalance, warnings, readyToConfirm.',
  remove_simulation_portfolio_positions:
    'when the user asks to remove, delete or clear local Simulation positions. Arguments: symbols, warnings, readyToConfirm.',
  set_simulation_cash:
    'when the user asks to set or update local Simulation cash. Arguments: cashBalance, warnings, readyToConfirm.',
  render_chart:
    'when the user asks to show, open or render a chart card. Arguments: symbol, timeframe (one of 1D, 5D, 1M, 6M, YTD, 1Y, 5Y), label.',
  create_strategy_draft:
    'when the user asks to create, save, draft or revise a Strategy Lab strategy. Arguments: strategyName, symbol, barSize, paramsJson, description, code. A new strategy needs its symbol and a name of its own. To revise a saved one, give its id: it keeps the id, and whatever else is null, such as the code or parameters that stay the same. Code is always the whole file. A strategy that has run changes when the user clicks its card.',
  deploy_strategy:
    'only when the user explicitly asks to deploy, start, activate or run a saved strategy, by its id. Arguments: strategyId or id, and optionally barSize, evaluateEverySecs, lookbackDays, sessionStart, sessionEnd (HH:MM, ET). It is signal-only and never sends broker orders. Extended hours follow from the session times. The app shows a card, and the strategy starts when the user clicks it.',
  undeploy_strategy:
    'only when the user explicitly asks to stop, undeploy or deactivate a saved strategy, by its id. Arguments: strategyId or id. The app shows a card, and the strategy stops when the user clicks it. When the user says "stop the strategy" and several run, make one call for each that is meant, or ask.',
};

/**
 * Agents copy this example closely, so a test runs it through the code check and the alert engine.
 */
export const EXAMPLE_ALERT_MODULE = `module.exports = {
  metadata: { name: "SOXL closes above 208.61", requiredBarSizes: ["1 min"] },
  evaluate(context, sdk) {
    if (context.symbol !== "SOXL" || sdk.state.get("fired")) return { matched: false };
    const bars = sdk.bars.forSize(context, "1 min");
    const completed = bars[bars.length - 2]; // The last bar is still forming.
    if (!completed || !(completed.close > 208.61)) return { matched: false };
    const summary = "SOXL closed a 1-minute candle at " + completed.close + ", above 208.61.";
    return {
      matched: true,
      summary,
      actions: [sdk.actions.alert(summary)],
      stateUpdates: { fired: true },
      debug: { price: completed.close },
    };
  },
};`;

/**
 * Assembled once, when the module loads, with the tools in the order of
 * WATCHLIST_COPILOT_TOOL_NAMES. The replacement on /^/gm indents each line of the example by four
 * spaces to set it off from the rules, and leaves the exported constant as it is. The heading
 * ALERT AND CLIENT STRATEGY CODE must match the one that buildStrategyCodeSection writes. An
 * example of the import rule: with 20 shares held at 10 dollars, "30 more at 15" becomes 50 shares
 * at (200 + 450) / 50 = 13, because an import replaces the position.
 */
export const TOOL_CONTRACT = `WATCHLIST COPILOT TOOL-CALL CONTRACT:
- You alone decide whether the user asked for an app action. Judge from the whole message, the history, any screenshot and the context, in whatever language the user writes.
- For an action, append exactly the calls it needs in the hidden block: one call for each alert, chart, strategy or portfolio change. Do not depend on fixed phrases, whether English or Hebrew.
- A question, an analysis, an explanation, or the mere mention of alerts, portfolios, charts or strategies gets no block.
- Your visible answer may summarize a draft, but never claim that a card, alert, chart, portfolio change or strategy was created without a matching call.
- The screen shows cards only from the server's tool results, never from your prose.
- All tools share one arguments object. Set every text, number or flag that the tool does not use to null, and every such list to []. Leave no key out.

AVAILABLE TOOLS:
${WATCHLIST_COPILOT_TOOL_NAMES.map((name) => `- ${name}: ${toolDescriptions[name]}`).join('\n')}

ALERT TOOL RULES:
- code is plain JavaScript module text: no Markdown, no code fence.
- It is a client alert module in the client strategy format, which exports metadata and evaluate(context, sdk) through module.exports. A whole example:
${EXAMPLE_ALERT_MODULE.replace(/^/gm, '    ')}
- It must compile without imports, module loading, network fetches, page or global access, timers, storage or dynamic code evaluation. The names constructor, prototype and __proto__ are refused.
- Never create order, manual_approval, paper_order, live_order, cancel_order, close_position, submit_order or orderPayload actions. Use only sdk.actions.alert and, optionally, sdk.actions.log.
- A confirmed alert runs in a runtime context for the draft's own symbol, independent of the selected chart.
- The code must not depend on the selected symbol or on what the screen shows. An internal guard may compare context.symbol with the draft's symbol, but is no condition for the user.
- requiredConditions describe market gates, not app plumbing.
- Alerts are one-shot: when sdk.state.get("fired") is true, return matched false. On a match, set fired through stateUpdates or sdk.state.set.
- "Close above" and "close below" mean completed candles of the requested timeframe. The newest bar, which sdk.bars.latestForSize(context, "1 min") returns, is still forming; the completed candle is the one before it in sdk.bars.forSize(context, "1 min").
- An alert runs when each minute begins, whatever its timeframe, or at each price with evaluationCadence "tick". What the code sees is under ALERT AND CLIENT STRATEGY CODE: read it before you write any.
- "Wait for", "only if", "must" and the like become requiredConditions, which block a match.
- "Ideally", "preferably", "bonus" and the like become idealConditions: report them in the payload or debug, and never let them block a match.
- When the user names no symbol, use the context's selected symbol. Without one, set readyToConfirm to false and add a warning.
- When the level, direction or timeframe is unclear, set readyToConfirm to false and add a warning.
- An alert lasts for ${DEFAULT_ALERT_WEEKS} weeks when expiresAt is null. Otherwise expiresAt is its last day as YYYY-MM-DD, or an ISO time with its offset.
- Leave expiresAt null for a price level, unless the user says until when. A condition that belongs to one session, such as VWAP, the opening range or today's high, ends with that session: give its date, or that of the next session once it is over.
- Say in your visible answer until when the alert lasts.

SIMULATION PORTFOLIO TOOL RULES:
- These tools affect only the local Simulation workspace, and only after the user confirms. They never touch IBKR, Alpaca, paper or live accounts.
- Each imported position needs symbol, quantity and averageCost. A pasted position price, import price, entry price, average price, cost, avg cost or @ price counts as averageCost.
- Never invent a missing value: add warnings and set readyToConfirm to false.
- An import sets a position and never adds to it. For "30 more", import what is held plus 30, at the average cost of all of them. If the context shows another account than the Simulation, ask how many the Simulation holds.
- Positions that come with cash go into one import call, with cashBalance.
- Without a cash figure, the Simulation cash stays unchanged.
- Never say that a change was applied.

CHART TOOL RULES:
- Call render_chart only for an explicit request to show a chart card, not for a question that the current chart answers.
- When the user names no symbol, use the selected symbol if it is clearly meant.

STRATEGY TOOL RULES:
- Call create_strategy_draft only for a request to save or change a strategy, not to explain a concept or read the chart.
- Include code only when a saved draft was asked for. Give its parameters as the text of a JSON object in paramsJson. A revision keeps the saved ones that you leave out, so repeat what the user has not confirmed yet.
- Start and stop strategies only through deploy_strategy and undeploy_strategy. Say that the user has to confirm, never that a strategy has started or stopped.
- The conversation history names the strategies of earlier cards, with their ids and whether they run now.`;
