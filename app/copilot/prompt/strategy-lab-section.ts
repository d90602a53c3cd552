/*
 * Builds the prompt section on writing, backtesting, revising and monitoring Python strategies. It
 * combines fixed rules with the configured base URL and the paths of the contract file and the
 * backtest script. Reading and backtesting are offered as HTTP calls or a command, while saving,
 * starting and stopping are left to tool calls.
 */
import {
  readCopilotConfig,
  STRATEGY_LAB_BACKTEST_SCRIPT,
  STRATEGY_LAB_CONTRACT_FILE,
} from '../config';

/**
 * Takes no context, so the text depends on the configuration alone, and SYMBOL, FILE and the dates
 * stay as placeholders for the agent. The tool names in the text, such as create_strategy_draft
 * and deploy_strategy, are plain words that the compiler doesn't check: when a tool is renamed,
 * change them here too.
 */
export function buildWatchlistCopilotStrategyLabContext(): string {
  // Shared root of the Strategy Lab URLs below. The path begins with a slash, so the configured
  // base URL should not end in one. In the text, ${lab} is expanded, but :id stays literal for the
  // agent to replace with a strategy's id.
  const lab = `${readCopilotConfig().apiBaseUrl}/watchlist-copilot/python-strategies`;
  // Braces without a dollar sign, as in {code, symbol}, are literal text. The performance rule
  // matters because the costs multiply: 50000 calls that each rescan 5000 bars make about 250
  // million reads. An example of the entry rule: with entry_time 04:48 and a grace of 3 minutes, a
  // strategy holds at 04:49 while the 04:48 bar is missing; if that bar arrives at 04:50, it
  // enters with the 04:48 bar's close as signal_price. Taking the newest bar instead would enter
  // at another minute's price.
  return `STRATEGY LAB (save, backtest, tune, and deploy python strategies as approval-only signals):
- Use the Strategy Lab to turn research into a reusable strategy, or to backtest and tune one. It is the supported path; do not use older studio flows.
- A strategy is one Python file that exposes evaluate(bars, position, params) and returns a decision or None. The full contract is at ${STRATEGY_LAB_CONTRACT_FILE}
- bars is a chronological list of {date, open, high, low, close, volume}, up to and including the current bar. A decision is {"action": "enter_long" | "enter_short" | "exit" | "hold", "stop_loss": number or None, "take_profit": number or None, "reason": text}.
- Performance: a backtest calls evaluate once per bar, with at least the newest 5000 bars so far. Rescanning them on each call for values that are fixed for the day or week makes a three-month 1-minute backtest (about 50000 bars) run for minutes, until it is stopped. Compute each prior-period value once and store it by ET date (or week, or month), parse each timestamp once, scan backwards and stop at the prior period. The contract's section "Prior-period values and gaps" shows the pattern.
- Scheduled-bar entries: for an entry at a named ET bar (such as 04:00, 04:48 or 05:04), never use the last bar as a substitute when the target bar arrives late. Use an entry_time parameter with a small entry_grace_minutes window, pick the bar whose New York HH:MM equals entry_time, hold without consuming the one-shot entry while that bar is missing, and enter with signal_price set to its close and signal_bar_date to its date. The grace window only tolerates late data. Use exact wall-clock signal_times only for second-level triggers such as 09:29:30.
- To iterate quickly without saving: python3 "${STRATEGY_LAB_BACKTEST_SCRIPT}" --strategy FILE --symbol SYMBOL --start-date YYYY-MM-DD --end-date YYYY-MM-DD --bar-size "1 min" --extended-hours --params '{"name": 1}'. It prints JSON {ok, summary {totalPnl, totalPnlPct, trades, winRate, maxDrawdown, sharpeRatio}, trades, warnings}.
- To backtest unsaved code: POST ${lab}/backtest-adhoc with {code, symbol, startDate, endDate} and optionally barSize, params and extendedHours.
- In the Watchlist Copilot, a request to create, save, draft or revise a strategy becomes a create_strategy_draft tool call, and the server's registry saves it. Nothing can be saved through HTTP.
- To list saved strategies: GET ${lab}. To read one: GET ${lab}/:id
- Never change a saved strategy through HTTP, files or shell commands: it may be running and hold shares. To revise one, read it, backtest the new code with backtest-adhoc, then call create_strategy_draft with its id. Make no near-duplicate unless the user asks for a copy, which needs a name of its own.
- A strategy that runs goes on with its revision from the next bar on, and keeps its position. A new bar size or session takes effect when it starts again: call deploy_strategy, too.
- To backtest a saved strategy: POST ${lab}/:id/backtest with {startDate, endDate} and optionally barSize and params.
- Unless the user asks for more, a backtest covers at most 6 months.
- To monitor a deployment: GET ${lab}/:id/activity (a plain-text log of about the last 100 ticks), together with GET ${lab}/deployments and GET ${lab}/signals
- Tuning loop: backtest, read the metrics, adjust, and repeat until the edge holds. Then offer to save.
- Never start, stop or delete a strategy through HTTP, files or shell commands. An explicit request to start one becomes a deploy_strategy tool call, a request to stop one becomes undeploy_strategy. Each shows a card, and takes effect when the user clicks it.
- To evaluate a running strategy once, now, whatever its cadence and session: POST ${lab}/:id/run-once. It answers {action, signals}, or why it was skipped or failed.
- Pending signals: GET ${lab}/signals?status=pending&limit=20. On the Watchlist page they appear in the Strategy signals dock, where approving one ("Review order") fills the order ticket; approving or dismissing acknowledges the signal.
- A deployment is not auto-trading. The runner tracks the intended position, aligns it with the broker's, and emits approval-only signals. It submits no orders.
- Reuse the same historical data service, and never invent bars. When a backtest returns ok false, read the error, fix it and run again.
- Safety boundary: never call broker or manual-order endpoints, never claim that a signal placed a trade, and never approve a signal for the user. The user must review the prefilled ticket and press its send button ("Route Buy Order" or "Route Sell Order").
- Before you propose to start a strategy, make sure that the strategy is saved and has a recent, relevant backtest. Report the metrics, the cadence and session, how to stop it, and that every order needs manual approval.`;
}
