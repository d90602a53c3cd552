/** Chooses the answer that a prompt asks for, in the requested format. */
import { fillSchema } from '../schema.js';
import { answerChat } from './chat.js';
import { readFacts, notice } from './facts.js';
import { describeCompany, writeMarkdown } from './markdown.js';
import { tellMarketStory } from './market-story.js';
import { briefTheNews } from './news-brief.js';
import { writeResearchBriefing } from './research-briefing.js';
import { analyzeStock, briefTheDay, findNews, predictDirection } from './structured.js';

/** A property that only one kind of answer has, and the function that writes that kind. */
const structuredAnswers = {
  tradeIdea: analyzeStock,
  upFirst: predictDirection,
  themeLabel: tellMarketStory,
  biggerPicture: briefTheDay,
  primaryCatalystSummary: findNews,
  overviewMarkdownHe: briefTheNews,
};

const streamBegin = '<<<WATCHLIST_COPILOT_ASSISTANT_STREAM_BEGIN>>>';
const streamEnd = '<<<WATCHLIST_COPILOT_ASSISTANT_STREAM_END>>>';
/** The last pair of markers in the prompt belongs to this turn. */
const toolCallMarkers =
  /.*(<<<WATCHLIST_COPILOT_TOOL_CALLS_JSON_\w+>>>).*(<<<END_WATCHLIST_COPILOT_TOOL_CALLS_JSON_\w+>>>)/s;

export async function createAnswer({ prompt, schema, isStreamed = false }, traits) {
  if (traits.has('silent')) return '';
  if (traits.has('refuse')) return "I can't help with that request.";
  if (traits.has('garbage')) return '{"assistantMessage": "Half an ans\u0000\u001b[31m}}]';

  const facts = readFacts(prompt);
  const company = /^In exactly 2-3 .*? describe what (.+?) does:/.exec(prompt)?.[1];
  if (company) return describeCompany(company, prompt, facts);
  const [, begin, end] = toolCallMarkers.exec(prompt) ?? [];
  if (!schema && begin) return answerChat(facts, begin, end);
  if (!schema && /^You are an .*equity research/.test(prompt))
    return writeResearchBriefing(facts, prompt);
  const form = schema ? JSON.stringify(schema) : prompt;
  const kind = Object.keys(structuredAnswers).find((member) => form.includes(member));
  if (!kind) {
    return schema
      ? JSON.stringify(fillSchema(schema, notice(facts)))
      : writeMarkdown(prompt, facts);
  }
  const answer = structuredAnswers[kind](facts, prompt);
  const json = JSON.stringify(answer);
  // Sent first, so that the app can show the headline early.
  return isStreamed && prompt.includes(streamBegin)
    ? `${streamBegin}${answer.assistantMessage}${streamEnd}\n${json}`
    : json;
}
