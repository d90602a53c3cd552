/*
 * Turns the prices in an AI Read into horizontal chart lines, key levels first and then the trade
 * idea.
 */
import type { StockAnalysis } from '../../../../shared/stock-analysis';
import type { LevelLine } from '../../../charts';
import { LineStyle, tokenColor } from '../../../foundation/charts';
import { isFigure } from '../../../foundation/format';
import { levelTones } from '../../../foundation/stock-analysis';

const ideaLines = [
  { kind: 'entry', title: 'Entry', lineStyle: LineStyle.Solid, lineWidth: 2 },
  { kind: 'stop', title: 'Stop', lineStyle: LineStyle.Dashed },
  { kind: 'target', title: 'Target', lineStyle: LineStyle.Dashed },
] as const;

/** Converts the key levels and trade idea of an AI Read to chart lines. */
export function buildAnalysisLevelLines({ keyLevels, tradeIdea }: StockAnalysis): LevelLine[] {
  // The index keeps ids unique when two levels share a kind. A level without a label is titled by
  // its kind.
  const levels = keyLevels.map(({ kind, price, label }, index) => ({
    id: `kl-${index}-${kind}`,
    price,
    color: tokenColor(levelTones[kind] ?? 'closed'),
    title: label || kind,
    lineStyle: LineStyle.LargeDashed,
  }));
  // Parts of the idea without a price add no line.
  const idea = ideaLines.flatMap(({ kind, ...look }) => {
    const price = tradeIdea[kind];
    return price === null
      ? []
      : { id: `ti-${kind}`, price, color: tokenColor(levelTones[kind]), ...look };
  });
  // Covers both sources, so a key level without a usable price is dropped too.
  return [...levels, ...idea].filter(({ price }) => isFigure(price));
}
