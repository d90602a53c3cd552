/*
 * Judges what a strategy could lose from four sides: its exits, its position cash, today's loss
 * and today's number of submissions. riskChecks drives the rest: it passes on the findings of
 * exitChecks, then adds one result each from checkCash, checkDailyLoss and checkTradeCount. Those
 * three return at the first condition that applies, so the order of their tests decides what the
 * user reads. Position cash and the strategies' result are in dollars, buying power and the loss
 * limit in the account's currency; dollarRate connects them.
 */
import type { StrategyExitRule } from '../../../shared/client-strategies';
import type { StrategyOrderIntent } from '../../../shared/strategy-executions';
import { resolvePositionCash } from '../orders/position-cash';
import { moneyText } from '../money-text';
import {
  blocker,
  pass,
  warning,
  type CheckList,
  type PreLiveSafetyCheck,
  type SafetyInput,
} from './checks';

/** Returns the summaries that only say that a rule exists, or that there is none. */
const listEmpty = (rule: string, short: string) => [
  `${rule} rule`,
  `configured ${rule}`,
  `no ${rule}`,
  `no ${rule} configured`,
  `no ${short}`,
];
/**
 * The entries are lower case with single spaces and no final punctuation, the form into which
 * describesExit brings a summary. An entry written otherwise would never match.
 */
const emptySummaries = {
  stopLoss: listEmpty('stop loss', 'sl'),
  takeProfit: listEmpty('take profit', 'tp'),
};

/**
 * Whether the order that would be sent is protected, by a stop-loss of its own or by the strategy's
 * code. Words alone never count: "None" describes no exit.
 */
function isProtected(
  { enableStopLoss, stopLoss }: StrategyOrderIntent,
  rule: StrategyExitRule | null | undefined,
): boolean {
  // A percent or trigger price of 0 counts as no stop, even when enableStopLoss is true.
  const hasStop = Boolean(stopLoss?.percent || stopLoss?.triggerPrice);
  return (enableStopLoss === true && hasStop) || rule?.isManagedByCode === true;
}

/**
 * Whether a disabled rule describes an exit in words. The preview of a strategy takes that for an exit
 * by its code; for an order it isn't enough.
 */
function describesExit(
  rule: StrategyExitRule | null | undefined,
  kind: keyof typeof emptySummaries,
): boolean {
  // An enabled rule returns false here because the callers handle it by its own flag.
  if (!rule || rule.enabled) return false;
  // Brings different spellings to one form: "No stop  loss configured." becomes "no stop loss
  // configured", which is on the list of empty summaries, so it describes no exit.
  const summary = (rule.summary ?? '')
    .replace(/\s+/g, ' ')
    .trim()
    .replace(/[.!?]+$/, '')
    .toLowerCase();
  return summary !== '' && !emptySummaries[kind].includes(summary);
}

/**
 * Yields one finding on the stop-loss, at most one on the take-profit and one on overnight
 * holding. A missing definition is treated like one without rules.
 */
function* exitChecks({ strategy, order }: SafetyInput): Iterable<PreLiveSafetyCheck> {
  const { stopLoss, takeProfit, holdingPeriod } = strategy.definition ?? {};
  if (stopLoss?.enabled) {
    yield pass(
      'risk-stop-loss-ready',
      'Tune stop-loss override active',
      stopLoss.summary || 'A structured stop-loss action is enabled.',
    );
  } else if (order ? isProtected(order, stopLoss) : describesExit(stopLoss, 'stopLoss')) {
    // For a preview, words are enough to get here. For an order it takes a stop-loss of its own or
    // isManagedByCode.
    yield pass(
      'risk-strategy-managed-stop-loss',
      'Stop-loss managed by strategy code',
      stopLoss?.summary || 'The generated strategy owns its stop-loss logic.',
      'Verify the exact exit behavior with Manual mode and backtest results.',
    );
  } else if (describesExit(stopLoss, 'stopLoss')) {
    // Reached only with an order: in a preview the same description has already passed in the
    // branch above.
    yield blocker(
      'risk-stop-loss-in-words',
      "Words don't protect a position, so the strategy's entries aren't sent.",
      'Enable the stop-loss with a price or a distance. If the code watches the exit, set isManagedByCode.',
    );
  } else {
    yield blocker(
      'risk-no-stop-loss',
      'No Tune stop-loss override or strategy-managed stop-loss summary is present. That can leave downside risk open-ended.',
      'Enable a Tune stop-loss override, add strategy-managed stop logic, or keep this strategy in Manual mode.',
    );
  }
  // An enabled take-profit matches neither branch and yields nothing. Only a missing rule, or a
  // disabled one without a real description, leads to the warning.
  if (describesExit(takeProfit, 'takeProfit')) {
    yield pass(
      'risk-strategy-managed-take-profit',
      'Take-profit managed by strategy code',
      takeProfit?.summary || 'The generated strategy owns its take-profit logic.',
    );
  } else if (!takeProfit?.enabled) {
    yield warning(
      'risk-no-take-profit',
      'No take-profit configured',
      'No Tune take-profit override or strategy-managed take-profit summary is present.',
      'Confirm the exit logic in the review and backtest.',
    );
  }
  if (holdingPeriod?.allowOvernight) {
    yield warning(
      'risk-overnight',
      'Overnight holding allowed',
      holdingPeriod.description || 'The strategy can hold beyond the regular session.',
      'Confirm gap risk and margin impact before enabling LIVE.',
    );
  } else {
    yield pass(
      'risk-no-overnight',
      'No overnight holding',
      holdingPeriod?.description || 'The strategy is configured to avoid overnight exposure.',
    );
  }
}

/**
 * Compares the strategy's cash with buying power as far as the figures allow. Unknown buying power
 * skips the comparison and still passes, as does 0, which brokerChecks blocks by itself.
 */
function checkCash({ strategy, context }: SafetyInput): PreLiveSafetyCheck {
  const cash = resolvePositionCash(strategy.definition);
  const { buyingPower, baseCurrency, dollarRate = null } = context?.account ?? {};
  if (cash === null) {
    return blocker(
      'risk-invalid-cash',
      'The strategy initial cash / notional size is missing or invalid.',
      'Set a positive position cash value.',
    );
  }
  const available = moneyText(buyingPower, baseCurrency);
  // Without a rate, two currencies would be compared as if they were one. This is a warning and
  // not a blocker, so it doesn't hold up the order.
  if (buyingPower && dollarRate === null) {
    return warning(
      'risk-buying-power-not-compared',
      'Position size not compared with buying power',
      `Strategy cash is ${moneyText(cash)} while buying power is ${available}, and the broker hasn't reported the exchange rate.`,
      'Compare the two yourself. The broker refuses an order that is too large.',
    );
  }
  // Converts buying power to dollars, as the rate is the price of one dollar in the account's
  // currency. At 3.65, a buying power of 3,600 is about $986 and too little for $1,000; 3,700 is
  // about $1,014 and enough.
  if (buyingPower && cash > buyingPower / (dollarRate ?? 1)) {
    return blocker(
      'risk-cash-exceeds-buying-power',
      `Strategy cash is ${moneyText(cash)} while buying power is ${available}.`,
      'Reduce position cash or switch to Manual mode.',
    );
  }
  return pass(
    'risk-position-cash-ready',
    'Position cash is defined',
    `Configured position cash: ${moneyText(cash)}.`,
  );
}

/**
 * Goes from what is missing to what is exceeded: the limit, the history, the result, the exchange
 * rate and at last the comparison. Anything unknown blocks, so a pass means that the loss was
 * really compared.
 */
function checkDailyLoss({ context, riskLimits, riskRuntime }: SafetyInput): PreLiveSafetyCheck {
  const limit = riskLimits?.maxDailyLoss;
  if (!limit) {
    return blocker(
      'risk-max-daily-loss-required',
      'LIVE requires a trader-entered daily loss limit before auto-submit can be enabled.',
      'Enter and save Max Daily Loss in this screen.',
    );
  }
  // Comes before the result is read, since a partly loaded history could show a smaller loss than
  // the real one.
  if (!riskRuntime.executionHistoryLoaded) {
    return blocker(
      'risk-strategy-history-loading',
      "Strategy-only daily loss cannot be verified until today's strategy execution history is loaded.",
      'Wait a moment and reopen the Safety Center.',
    );
  }
  if (riskRuntime.strategyDailyPnlToday === null) {
    return blocker(
      'risk-daily-loss-unknown',
      "The broker's fills of today can't be read, or don't tell what the sold shares had cost.",
      "Check the broker connection. Entries go on once the P&L is known; exits aren't held back.",
    );
  }
  const { baseCurrency, dollarRate } = context?.account ?? { dollarRate: 1 };
  // Turns the signed result into a loss of at least 0: -50 gives 50, and a profit of 500 gives 0.
  const dollarLoss = Math.max(0, -riskRuntime.strategyDailyPnlToday);
  // The rate matters only once there is a loss, because 0 is the same in every currency.
  if (dollarLoss > 0 && dollarRate === null) {
    return blocker(
      'risk-daily-loss-unknown',
      `The strategies have lost ${moneyText(dollarLoss)}, the limit is ${moneyText(limit, baseCurrency)}, and the broker hasn't reported the exchange rate.`,
      "Entries go on once it is known; exits aren't held back.",
    );
  }
  const loss = dollarLoss * (dollarRate ?? 1);
  const money = (amount: number) => moneyText(amount, baseCurrency);
  // Reaching the limit is enough to block. At a rate of 3.65 and a limit of 200, a loss of $54 is
  // 197.10 and passes, while $55 is 200.75 and blocks.
  if (loss >= limit) {
    return blocker(
      'risk-max-daily-loss-hit',
      `Strategy daily loss is ${money(loss)} against a ${money(limit)} limit.`,
      'Keep LIVE disabled for the rest of the day or increase the limit intentionally.',
    );
  }
  return pass(
    'risk-max-daily-loss-ready',
    'Max daily loss enforced',
    `Strategy daily loss is ${money(loss)} of ${money(limit)}.`,
  );
}

/**
 * Missing limits and an incomplete history block before the count is compared, as a count that is
 * too low would let further orders through.
 */
function checkTradeCount({ riskLimits, riskRuntime }: SafetyInput): PreLiveSafetyCheck {
  const limit = riskLimits?.maxTradesPerDay;
  const { liveTradesToday: count, executionHistoryLoaded } = riskRuntime;
  const submissions = (number: number) =>
    `live strategy ${number === 1 ? 'submission' : 'submissions'}`;
  if (!limit) {
    return blocker(
      'risk-max-trades-required',
      'LIVE requires a trader-entered maximum number of live strategy submissions per day.',
      'Enter and save Max Trades/Day in this screen.',
    );
  }
  if (!executionHistoryLoaded) {
    return blocker(
      'risk-trades-history-loading',
      "Strategy-only live submission count cannot be verified until today's strategy execution history is loaded.",
      'Wait a moment and reopen the Safety Center.',
    );
  }
  // The count holds submissions already made, so equality blocks: with a limit of 5, the fifth is
  // allowed at a count of 4 and a sixth is refused.
  if (count >= limit) {
    return blocker(
      'risk-max-trades-hit',
      `${count} ${submissions(count)} recorded today against a ${limit} trade limit.`,
      'Keep LIVE disabled or raise the limit intentionally.',
    );
  }
  return pass(
    'risk-max-trades-ready',
    'Max trades/day enforced',
    `${count} of ${limit} ${submissions(limit)} used today.`,
  );
}

export const riskChecks: CheckList = function* (input) {
  const { strategy, context, riskLimits, riskRuntime } = input;
  // Without a definition there are no exits or cash to judge. The daily limits below are checked
  // regardless.
  if (strategy.definition) {
    yield* exitChecks(input);
    yield checkCash(input);
  }
  // A cooldown of 0 means no lock, so nothing is reported.
  if (riskRuntime.overlapCooldownSeconds) {
    yield pass(
      'risk-overlap-guard-ready',
      'Overlap guard enabled',
      `Strategy-generated submissions are locked per strategy and symbol for ${riskRuntime.overlapCooldownSeconds}s after an order attempt.`,
    );
  }
  yield checkDailyLoss(input);
  yield checkTradeCount(input);
  if (riskLimits?.source === 'default') {
    const loss = moneyText(riskLimits.maxDailyLoss ?? 0, context?.account.baseCurrency);
    yield warning(
      'risk-default-limits-in-use',
      'Default beta risk limits in use',
      `LIVE is running on the conservative beta defaults (${loss} max daily loss, ${riskLimits.maxTradesPerDay ?? 0} trades/day). They have not been reviewed for this account.`,
      'Review and save Max Daily Loss and Max Trades/Day in this screen to confirm they fit your account size.',
    );
  }
};
