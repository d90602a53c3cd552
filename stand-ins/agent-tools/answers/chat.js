/** The copilot's chat answers, with the tool calls that the user asked for. */
import { readFileSync } from 'node:fs';
import { draftAlert, importPositions, removePositions, setCash, showChart } from './chat-drafts.js';
import { answerStrategyRequest } from './chat-strategies.js';
import { answerQuestion } from './chat-topics.js';
import { describeQuote, notice, say } from './facts.js';

/** All tools share one set of arguments, and every argument is required. */
const noArguments = {
  ...Object.fromEntries(
    'symbol title triggerSummary timeframe code readyToConfirm expiresAt cashBalance label strategyName strategyId barSize paramsJson description id evaluateEverySecs lookbackDays sessionStart sessionEnd'
      .split(' ')
      .map((name) => [name, null]),
  ),
  ...{ requiredConditions: [], idealConditions: [], warnings: [], positions: [], symbols: [] },
};

/** "Can you…" is a request rather than a question, so it isn't listed. */
const mereQuestion =
  /^(?:(?:how|what|why|when|where|which|is|are|does|do|should|can i|i have a trading idea)\b|(?:איך|מה|מהם|למה|האם|אילו|מתי|איפה|יש לי רעיון)\s)/i;

/** First bytes of PNG, JPEG and WebP files, in hex. */
const imageSignature = /^(?:89504e47|ffd8ff|52494646)/;

/** Reads the file, as a real agent would, but can't interpret the image. */
function answerScreenshot(facts) {
  const file = /The image file is saved at: (.+)/.exec(facts.prompt)?.[1];
  if (!file) return undefined;
  if (!imageSignature.test(readFileSync(file).toString('hex', 0, 4))) {
    return { text: say(facts, 'That file is not an image.', 'הקובץ הזה אינו תמונה.') };
  }
  const text = say(
    facts,
    "The demo can't read images: these rows are samples, not your positions.",
    'ההדגמה אינה קוראת תמונות: השורות האלה הן דוגמאות, ולא הפוזיציות שלכם.',
  );
  const positions = [
    { symbol: 'AAPL', quantity: 10, averageCost: 180, warnings: [] },
    { symbol: 'MSFT', quantity: 5, averageCost: 420, warnings: [] },
  ];
  const args = { positions, warnings: [text], readyToConfirm: true };
  return { text, call: { name: 'draft_simulation_portfolio_import', arguments: args } };
}

async function answerRequest(facts) {
  if (mereQuestion.test(facts.message)) return undefined;
  const call = [draftAlert, importPositions, removePositions, setCash, showChart]
    .map((read) => read(facts))
    .find(Boolean);
  if (!call) return answerStrategyRequest(facts);
  const text = say(facts, 'I have prepared what you asked for.', 'הכנתי את מה שביקשתם.');
  const isAboutSymbol = 'symbol' in call.arguments;
  return { text: isAboutSymbol ? `${describeQuote(facts)} ${text}` : text, call };
}

export async function answerChat(facts, beginMarker, endMarker) {
  const { text, call } = answerScreenshot(facts) ??
    (await answerRequest(facts)) ?? { text: answerQuestion(facts) };
  const answer = `${text}\n\n*${notice(facts)}*`;
  if (!call) return answer;
  const toolCall = { id: 'call_1', ...call, arguments: { ...noArguments, ...call.arguments } };
  return `${answer}\n\n${beginMarker}\n${JSON.stringify({ toolCalls: [toolCall] })}\n${endMarker}`;
}
