/**
 * What the user has chosen to see. Kept in the session storage: it outlasts a visit to another
 * screen, but not the window.
 */
import { resolveCanonicalBarSize } from '../../../shared/bar-sizes';
import { normalizeSymbol } from '../../../shared/symbols';
import { isRecord, readText } from '../../../shared/value-readers';
import { readStored, writeStored } from '../../foundation/store';
import type { Desk } from './desk';
import { initialChart, initialComparison, initialPanels } from './states';

const choicesKey = 'watchlist_view_choices';

/** Returns the stored choice if it is valid, else the first one. */
const pick = <Choice extends string>(stored: unknown, choices: [Choice, ...Choice[]]): Choice =>
  choices.find((choice) => choice === stored) ?? choices[0];

export function readViewChoices() {
  const stored = readStored(choicesKey, 'session');
  const choices = isRecord(stored) ? stored : {};
  const { comparedColor } = choices;
  return {
    chart: {
      barSize: resolveCanonicalBarSize(readText(choices.barSize)) ?? initialChart.barSize,
      type: pick(choices.chartType, [initialChart.type, 'mountain', 'line']),
    },
    comparison: {
      symbol: normalizeSymbol(choices.comparedSymbol) || null,
      color: typeof comparedColor === 'string' ? comparedColor : initialComparison.color,
    },
    panels: {
      leftTab: pick(choices.leftTab, [initialPanels.leftTab, 'portfolio']),
      railTab: pick(choices.railTab, [initialPanels.railTab, 'snapshot', 'orders']),
    },
  };
}

/** Saves the choices on each change. Returns the stop function. */
export function saveViewChoices({ chart, comparison, panels }: Desk): () => void {
  let savedText = '';
  function save(): void {
    const { barSize, type: chartType } = chart.get();
    const { symbol: comparedSymbol, color: comparedColor } = comparison.get();
    const { leftTab, railTab } = panels.get();
    const choices = { barSize, chartType, comparedSymbol, comparedColor, leftTab, railTab };
    const text = JSON.stringify(choices);
    if (text === savedText) return;
    savedText = text;
    writeStored(choicesKey, choices, 'session');
  }
  const stops = [chart, comparison, panels].map((store) => store.subscribe(save));
  return () => stops.forEach((stop) => stop());
}
