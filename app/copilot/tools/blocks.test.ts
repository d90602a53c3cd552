/*
 * Checks how hidden tool-call blocks are read from an answer and cut out of its visible text. The
 * tables feed the same answers to both functions, so extraction and removal must agree on where a
 * block starts and ends.
 */
import { expect, test } from 'vitest';
import { createToolCallMarkers } from '../turns';
import {
  extractWatchlistCopilotInlineToolCalls as extract,
  removeWatchlistCopilotInlineToolCalls as remove,
} from './blocks';

const markers = createToolCallMarkers('c0ffee');
const { begin: BEGIN, end: END } = markers;
const list = '[{"name":"render_chart"}]';
const chart = `{"toolCalls":${list}}`;
const cash = '{"toolCalls":[{"name":"set_simulation_cash"}]}';
const unknown = '{"toolCalls":[{"name":"Render_Chart"}]}';
const block = (json: string) => `${BEGIN}${json}${END}`;
/**
 * The same block with another token in its markers. It has to stay visible as ordinary text and
 * yield no calls.
 */
const quoted = block(chart).replaceAll('c0ffee', 'other');

// Each row holds the answer, the expected call names and the visible text. In the second row the
// chart call appears twice and is returned once.
test.each([
  [' Just text. ', [], 'Just text.'],
  [`A${block(chart)}B${block(cash)}${block(chart)}`, ['render_chart', 'set_simulation_cash'], 'AB'],
  [`A${block(unknown)}${block('{broken')}${block(cash)}`, ['set_simulation_cash'], 'A'],
  [`A\n${BEGIN}\n${chart}`, ['render_chart'], 'A'],
  [`A${END}`, [], `A${END}`],
  [`A${block(`\n\`\`\`JSON\n${chart}\n\`\`\`\n`)}`, ['render_chart'], 'A'],
  [`A${block(`\`\`\`js\n${chart}\n\`\`\``)}`, [], 'A'],
  [`\u001b[1mA${block(`\u001b[0m${list}`)}`, ['render_chart'], 'A'],
  [chart, [], chart],
  [`\`\`\`json\n${chart}\n\`\`\``, [], `\`\`\`json\n${chart}\n\`\`\``],
  [quoted, [], quoted],
  [`${quoted}${block(cash)}`, ['set_simulation_cash'], quoted],
])('extracts and removes the tool calls of %j', (answer, names, visible) => {
  expect(extract(markers, '', answer).toolCalls.map(({ name }) => name)).toEqual(names);
  expect(remove(markers, answer)).toBe(visible);
});

test.each(['{"symbol":"AMD"}', { symbol: 'AMD' }])('reads the arguments %j', (args) => {
  const answer = block(JSON.stringify([{ name: 'render_chart', arguments: args }]));
  expect(extract(markers, '', answer).toolCalls[0]?.arguments).toEqual({ symbol: 'AMD' });
});

test('reports each call that can’t be run', () => {
  // The symbols differ, as identical calls would be merged and the ninth would never exceed the
  // limit of 8.
  const calls = Array.from({ length: 9 }, (_, index) => ({
    name: 'render_chart',
    arguments: { symbol: `S${index}` },
  }));
  const answer = `${block(unknown)}${block('{broken')}${block(JSON.stringify(calls))}`;
  // The first text has calls of its own, so the cash call in the second is ignored.
  const { toolCalls, failures } = extract(markers, answer, block(cash));
  expect(toolCalls).toHaveLength(8);
  // Failures are grouped by kind and not by position: the unreadable block comes first here,
  // although it follows the unknown name in the answer.
  expect(failures.map(({ error }) => error)).toEqual([
    "The answer asks for an action that can't be read. Please ask again.",
    'The app has no action "Render_Chart".',
    'One answer can ask for up to 8 actions.',
  ]);
});
