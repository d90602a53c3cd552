/*
 * Draws the consensus card: the rating in words, the score and number of analysts where known, and
 * a bar of how the ratings are split. The rating string chooses the text and background colours
 * through the rules in rating-tones and is reworded only for display. The breakdown leaves itself
 * out when there is nothing to count.
 */
import { formatCount, isFigure } from '../../../foundation/format';
import { classNames } from '../../../foundation/ui';
import { formatFixedNumber } from '../parts/formatters';
import { Caption, Section } from '../parts/tab-panel';
import type { FundamentalsAugmentation } from '../types';
import { consensusTextClass, ratingBackgroundClass } from './rating-tones';

/**
 * This order, from most to least favourable, is also the order of the bar's segments and of the
 * legend. The const assertion keeps the keys literal, so they can index the counts.
 */
const ratingBreakdownCategories = [
  { key: 'strongBuy', label: 'Strong Buy', color: '#00d971' },
  { key: 'buy', label: 'Buy', color: '#4ade80' },
  { key: 'hold', label: 'Hold', color: '#ffc46b' },
  { key: 'sell', label: 'Sell', color: '#ff8a5b' },
  { key: 'strongSell', label: 'Strong Sell', color: '#ff5b6e' },
] as const;

function RatingBreakdown({ counts }: { counts: FundamentalsAugmentation['ratingBreakdown'] }) {
  // Missing counts become 0 and are dropped. With strongBuy 6, hold 2 and nothing else, two
  // segments remain, and flexGrow divides the bar between them 3 to 1.
  const segments = ratingBreakdownCategories
    .map((category) => ({ ...category, count: counts?.[category.key] ?? 0 }))
    .filter(({ count }) => count > 0);
  // Covers absent counts as well as counts that are all 0, so no caption appears above an empty
  // bar.
  if (segments.length === 0) return null;
  return (
    <div className="w-md max-w-full">
      <Section caption="Rating Breakdown">
        <div className="flex h-2 gap-0.5 overflow-clip rounded-full">
          {segments.map(({ label, color, count }) => (
            <div
              key={label}
              title={`${label}: ${count}`}
              style={{ flexGrow: count, background: color }}
            />
          ))}
        </div>
        <ul className="flex flex-wrap gap-x-3 text-sm text-soft">
          {segments.map(({ label, color, count }) => (
            <li key={label} className="flex items-center gap-1.5">
              <span className="size-1.5 rounded-full" style={{ background: color }} />
              {label} {count}
            </li>
          ))}
        </ul>
      </Section>
    </div>
  );
}

export function ConsensusCard(props: { rating: string; ibAug: FundamentalsAugmentation }) {
  const { rating, ibAug } = props;
  const { recommendationMean: score, numberOfAnalystOpinions: analysts } = ibAug;
  // Underscores have to be replaced before the capitals are set, since a regular expression treats
  // an underscore as part of a word: 'strong_buy' becomes 'strong buy' and then 'Strong Buy'.
  return (
    <div
      className={classNames(
        'flex flex-wrap items-center justify-between gap-4 rounded-sm p-4',
        ratingBackgroundClass(rating),
      )}
    >
      <div>
        <Caption>Consensus Rating</Caption>
        <p className={classNames('text-2xl font-semibold', consensusTextClass(rating))}>
          {rating.replaceAll('_', ' ').replace(/\b\w/g, (letter) => letter.toUpperCase())}
        </p>
        <p className="flex gap-4 text-sm text-soft">
          {isFigure(score) && <span>Score: {formatFixedNumber(score)} / 5 (1 is best)</span>}
          {isFigure(analysts) && <span>Based on {formatCount(analysts, 'analyst')}</span>}
        </p>
      </div>
      <RatingBreakdown counts={ibAug.ratingBreakdown} />
    </div>
  );
}
