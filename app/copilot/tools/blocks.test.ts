import { expect, test } from 'vitest';
import {
  createWatchlistCopilotToolCallBlockFilter,
  WATCHLIST_COPILOT_TOOL_CALLS_JSON_BEGIN as BEGIN,
  WATCHLIST_COPILOT_TOOL_CALLS_JSON_END as END,
} from '../turns';
import { findTextAnswer } from '../turns/agent-output';
import {
  extractWatchlistCopilotInlineToolCalls as extract,
  removeWatchlistCopilotInlineToolCalls as remove,
} from './blocks';

const list = '[{"name":"render_chart"}]';
const chart = `{"toolCalls":${list}}`;
const cash = '{"toolCalls":[{"name":"set_simulation_cash"}]}';
const unknown = '{"toolCalls":[{"name":"Render_Chart"}]}';
const block = (json: string) => `${BEGIN}${json}${END}`;

test.each([
  [' Just text. ', [], 'Just text.'],
  [`A${block(chart)}B${block(cash)}`, ['render_chart'], 'AB'],
  [`A${block(unknown)}${block('{broken')}${block(cash)}`, ['set_simulation_cash'], 'A'],
  [`A\n${BEGIN}\n${chart}`, ['render_chart'], 'A'],
  [`A${END}`, [], `A${END}`],
  [`A${block(`\n\`\`\`JSON\n${chart}\n\`\`\`\n`)}`, ['render_chart'], 'A'],
  [`A${block(`\`\`\`js\n${chart}\n\`\`\``)}`, [], 'A'],
  [`\u001b[1mA${block(`\u001b[0m${list}`)}`, ['render_chart'], 'A'],
  [`{"assistantMessage":"A","toolCalls":${list}}`, ['render_chart'], 'A'],
  [unknown, [], unknown],
  [list, [], ''],
])('%j', (answer, names, visible) => {
  expect(extract('', answer).toolCalls.map(({ name }) => name)).toEqual(names);
  expect(remove(answer)).toBe(visible);
});

test('nothing of a block is shown, and its call is found, wherever the text is cut twice', () => {
  const answer = `1 << 2 <${block(chart)} after`;
  const outcomes = new Set<string>();
  for (let first = 0; first <= answer.length; first += 1) {
    for (let second = first; second <= answer.length; second += 1) {
      const filter = createWatchlistCopilotToolCallBlockFilter();
      const pieces = [answer.slice(0, first), answer.slice(first, second), answer.slice(second)];
      const shown = [...pieces.flatMap((piece) => filter.push(piece)), ...filter.flush()];
      outcomes.add(`${shown.join('')}|${extract(filter.getHiddenText()).toolCalls[0]?.name}`);
    }
  }
  expect([...outcomes]).toEqual(['1 << 2 < after|render_chart']);
});

test.each([
  `A\n${block('\n{"toolCalls": [\n{"name":"render_chart"}\n]}\n')}`,
  `{"assistantMessage":"A","toolCalls":${list}}`,
])('calls that a plain-text tool prints as JSON lines are not taken for events: %j', (answer) => {
  expect(findTextAnswer(`${answer}\n{"type":"stats"}`)).toBe(answer);
});
