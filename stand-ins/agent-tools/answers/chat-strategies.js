/** Drafts and backtests strategies, and proposes to start or stop them, as a real agent would. */
import { say, writeTable } from './facts.js';

const BACKTEST_DAYS = 14;
const DAY_MS = 86_400_000;

const asksToDraft = /\b(create|save|draft|build|write)\b.*\bstrategy\b|(בנה|לבנות|צור).*אסטרטגי/i;
const asksToBacktest = /\bback-?test|בקטסט/i;
const asksToDeploy = /\b(deploy|activate)\b|הפעל|להפעיל/i;
/**
 * A bare "stop" is not enough, or a question about a stop loss would count as a request to stop a
 * strategy.
 */
const asksToStop = /\b(undeploy|deactivate|stop (it|(the|my|this) .*strategy))\b|עצור|הפסק/i;

/**
 * Python source that goes into the draft and its backtest. It holds until there are `length` bars,
 * and sets the stop loss 1 percent below the entry: 198 for a price of 200.
 */
const strategyCode = `"""Buys above the average of the last closes and leaves below it."""


def evaluate(bars, position, params):
    length = int(params.get("length", 20))
    if len(bars) < length:
        return {"action": "hold"}
    average = sum(bar["close"] for bar in bars[-length:]) / length
    price = bars[-1]["close"]
    if position["side"] == "flat" and price > average:
        return {"action": "enter_long", "stop_loss": round(price * 0.99, 4), "reason": "Above average"}
    if position["side"] == "long" and price < average:
        return {"action": "exit", "reason": "Below average"}
    return {"action": "hold"}
`;

/** Calls the lab's API at the address given in the prompt. With a body, it sends a POST. */
async function callLab(prompt, path, body) {
  // The prompt names the endpoint for backtests; the part up to "/python-strategies" is the base
  // for all calls here.
  const lab = /POST (\S+\/python-strategies)\/backtest-adhoc/.exec(prompt)?.[1];
  const post = { method: 'POST', headers: { 'Content-Type': 'application/json' } };
  const reply = await globalThis.fetch(
    `${lab}${path}`,
    body && { ...post, body: JSON.stringify(body) },
  );
  // The body is read before the status is checked, since a failed reply carries its message there.
  const answer = await reply.json();
  if (!reply.ok) throw new Error(answer.error);
  return answer;
}

async function backtest(facts, path, request) {
  const daysAgo = (days) => new Date(Date.now() - days * DAY_MS).toISOString().slice(0, 10);
  // Ends yesterday, so the unfinished day is left out: a run on the 20th covers the 6th to the
  // 19th. The dates are in UTC.
  const [startDate, endDate] = [daysAgo(BACKTEST_DAYS), daysAgo(1)];
  const { summary } = await callLab(facts.prompt, path, { ...request, startDate, endDate });
  return writeTable([
    [say(facts, 'Backtest', 'בקטסט'), `${startDate} – ${endDate}`],
    [say(facts, 'Net P&L', 'רווח והפסד נטו'), summary.totalPnl.toFixed(2)],
    [say(facts, 'Trades', 'עסקאות'), summary.trades],
    [say(facts, 'Win rate', 'אחוז הצלחה'), `${summary.winRate.toFixed(1)}%`],
    [say(facts, 'Max drawdown', 'ירידה מרבית'), summary.maxDrawdown.toFixed(2)],
  ]);
}

/**
 * Takes the facts first and returns the handler, so that it can be passed straight to `catch`.
 */
const explainFailure = (facts) => (error) =>
  `${say(facts, 'The Strategy Lab reported a failure', 'ה-Strategy Lab דיווח על תקלה')}: ${error.message}`;

async function draft(facts) {
  const { symbol, message } = facts;
  const strategyName = `${symbol} above its average`;
  const description = say(
    facts,
    'Buys above the average of the last 20 closes and leaves below it.',
    'קנייה מעל ממוצע 20 הסגירות האחרונות ויציאה מתחתיו.',
  );
  const params = { length: 20 };
  // Shared by the backtest and the draft, so the figures shown belong to the very code that the
  // user gets.
  const common = { symbol, barSize: '5 mins', code: strategyCode };
  const parts = [
    say(
      facts,
      `The demo knows one strategy, **${strategyName}**. ${description}`,
      `ההדגמה מכירה אסטרטגיה אחת, **${strategyName}**: ${description}`,
    ),
  ];
  if (asksToBacktest.test(message)) {
    const table = backtest(facts, '/backtest-adhoc', { ...common, params });
    // A failed backtest only adds its message to the text; the draft is still returned.
    parts.push(await table.catch(explainFailure(facts)));
  }
  return {
    text: parts.join('\n\n'),
    call: {
      name: 'create_strategy_draft',
      arguments: { ...common, strategyName, description, paramsJson: JSON.stringify(params) },
    },
  };
}

/** Acts on the strategy named in the message, else on the last changed one. */
async function actOnSaved(facts) {
  // Names are compared in lower case, so their spelling in the message doesn't matter.
  const message = facts.message.toLowerCase();
  const isStop = asksToStop.test(message);
  const { strategies } = await callLab(facts.prompt, '');
  // If the message names no strategy, the first in the lab's list is taken. For a stop it must be
  // active, as there is nothing to stop otherwise.
  const strategy =
    strategies.find(
      ({ id, name }) => message.includes(id) || message.includes(name.toLowerCase()),
    ) ?? strategies.find(({ deployment }) => !isStop || deployment?.active);
  if (!strategy) {
    return { text: say(facts, 'I found no such strategy.', 'לא מצאתי אסטרטגיה כזאת.') };
  }
  const name = `**${strategy.name}**`;
  const args = { strategyId: strategy.id };
  // Checked first, so a message that asks both to stop and to backtest leads to a stop.
  if (isStop) {
    const text = say(
      facts,
      `Press "Deactivate" to stop ${name}.`,
      `לחצו על "כיבוי" כדי לכבות את ${name}.`,
    );
    return { text, call: { name: 'undeploy_strategy', arguments: args } };
  }
  if (asksToBacktest.test(message)) {
    // The lab already has the code of a saved strategy, so the request adds only the dates. The
    // result is plain text without a tool call.
    return { text: `${name}\n\n${await backtest(facts, `/${strategy.id}/backtest`, {})}` };
  }
  const text = say(
    facts,
    `Press "Activate" to start ${name}. It only emits signals: you approve every order.`,
    `לחצו על "הפעלה" כדי להפעיל את ${name}. היא רק שולחת איתותים, וכל פקודה דורשת את אישורכם.`,
  );
  // Nothing has been started at this point: the call only proposes it, and the text tells the user
  // which button to press.
  return { text, call: { name: 'deploy_strategy', arguments: args } };
}

/** Returns `{ text, call }`, or undefined if the message isn't about the lab. */
export async function answerStrategyRequest(facts) {
  const { message, symbol } = facts;
  // Drafting comes before the other requests, so "Create a strategy and backtest it" tests the new
  // draft rather than a saved strategy. Without a symbol, the message goes on to the checks below.
  if (symbol && asksToDraft.test(message)) return draft(facts);
  if (![asksToStop, asksToBacktest, asksToDeploy].some((asks) => asks.test(message))) {
    return undefined;
  }
  // Errors from the lab become the text of the answer instead of ending the tool.
  return actOnSaved(facts).catch((error) => ({ text: explainFailure(facts)(error) }));
}
