/** Answers of the copilot's chat, with the calls of the app's tools that the user asked for. */
import { describeAccount, describeQuote, levelAt, notice } from './facts.js';

const endMarker = '<<<END_WATCHLIST_COPILOT_TOOL_CALLS_JSON>>>';

/** All tools share one set of arguments, none of which may be left out. */
const noArguments = {
  ...Object.fromEntries(
    'symbol title triggerSummary timeframe code readyToConfirm expiresAt cashBalance label strategyName strategyId barSize paramsJson description id evaluateEverySecs lookbackDays sessionStart sessionEnd'
      .split(' ')
      .map((name) => [name, null]),
  ),
  ...{ requiredConditions: [], idealConditions: [], warnings: [], positions: [], symbols: [] },
};

const readAmount = (text) => Number(text.replaceAll(',', ''));

function writeAlertCode(title, sign, level) {
  return `module.exports = {
  metadata: { name: ${JSON.stringify(title)} },
  evaluate(context, sdk) {
    const bar = sdk.bars.forSize(context, "1 min").at(-2);
    const matched = !sdk.state.get("fired") && Boolean(bar) && bar.close ${sign} ${level};
    const summary = ${JSON.stringify(title)};
    return {
      matched,
      title: summary,
      summary,
      actions: matched ? [sdk.actions.alert(summary)] : [],
      stateUpdates: matched ? { fired: true } : {},
    };
  },
};`;
}

function draftAlert(facts) {
  const { message, symbol } = facts;
  if (!/\b(alert|notify|tell me when)\b|התראה|התרע/i.test(message)) return undefined;
  const isBelow = /below|under|drops|falls|מתחת/i.test(message);
  const named = /(\d[\d,]*(?:\.\d+)?)(?!\s*m\b|\d)/.exec(
    message.replace(/\b\d+\s*m(?:in)?\w*/gi, ''),
  );
  const level = named ? readAmount(named[1]) : levelAt(facts, isBelow ? -1 : 1);
  if (!symbol || level === null) return undefined;
  const title = `${symbol} closes ${isBelow ? 'below' : 'above'} ${level}`;
  return {
    name: 'create_informational_alert_draft',
    arguments: {
      symbol,
      title,
      triggerSummary: `${title} on a 1-minute bar`,
      timeframe: '1 min',
      requiredConditions: [title],
      code: writeAlertCode(title, isBelow ? '<' : '>', level),
      readyToConfirm: true,
    },
  };
}

function showChart({ message, symbol }) {
  if (!symbol || !/\b(show|open|render)\b.*\bchart\b|הצג.*גרף/i.test(message)) return undefined;
  return { name: 'render_chart', arguments: { symbol, timeframe: '1M', label: `${symbol} 1M` } };
}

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

function draftStrategy({ message, symbol }) {
  if (!symbol || !/\b(create|save|draft|build|write)\b.*\bstrategy\b/i.test(message))
    return undefined;
  const description = 'Buys above the average of the last 20 closes and leaves below it.';
  return {
    name: 'create_strategy_draft',
    arguments: {
      symbol,
      strategyName: `${symbol} above its average`,
      barSize: '5 mins',
      paramsJson: '{"length": 20}',
      description,
      code: strategyCode,
    },
  };
}

function importPositions({ message }) {
  const pattern =
    /(\d[\d,.]*)\s+(?:shares?\s+(?:of\s+)?)?([A-Z]{1,5})\s+(?:at|@)\s*\$?(\d[\d,]*(?:\.\d+)?)/g;
  const positions = [...message.matchAll(pattern)].map(([, quantity, symbol, cost]) => ({
    symbol,
    quantity: readAmount(quantity),
    averageCost: readAmount(cost),
    warnings: [],
  }));
  if (!positions.length) return undefined;
  return {
    name: 'draft_simulation_portfolio_import',
    arguments: { positions, readyToConfirm: true },
  };
}

function setCash({ message }) {
  const amount = /\b(?:set|update)\b.*\bcash\b[^\d]*(\d[\d,]*(?:\.\d+)?)/i.exec(message)?.[1];
  if (!amount) return undefined;
  const cashBalance = readAmount(amount);
  return { name: 'set_simulation_cash', arguments: { cashBalance, readyToConfirm: true } };
}

const tools = [importPositions, setCash, draftAlert, showChart, draftStrategy];

export function answerChat(facts, beginMarker) {
  const { isHebrew, message } = facts;
  const lines = [describeQuote(facts)];
  if (/portfolio|account|worth|תיק|חשבון/i.test(message)) lines.push(describeAccount(facts));
  const call = tools.map((tool) => tool(facts)).find(Boolean);
  if (call) lines.push(isHebrew ? 'הכנתי את מה שביקשת.' : 'I have prepared what you asked for.');
  const answer = [lines.join(' '), `*${notice(facts)}*`].join('\n\n');
  if (!call) return answer;
  const toolCall = { id: 'call_1', ...call, arguments: { ...noArguments, ...call.arguments } };
  return `${answer}\n\n${beginMarker}${JSON.stringify({ toolCalls: [toolCall] })}${endMarker}`;
}
