/*
 * Shows the picks of a scan as a row of cards, or an empty state that explains why there are none.
 * TopOpportunities decides between the two by the number of picks and hands onOpen down to every
 * card, which calls it with its own symbol. A card gets its colour and icon from its category,
 * while the ring around the score is coloured by the score alone.
 */
import { Flame, Rocket, Sparkles, Target, TrendingUp } from 'lucide-react';
import { absentFigure, formatMoney, formatSignedPercent } from '../../../foundation/format';
import { BidiText } from '../../../foundation/i18n';
import { changeColor, classNames, EmptyState, Spinner } from '../../../foundation/ui';
import { localizeReason, useMarketTexts } from '../texts/localize';
import type { OpportunityPick } from '../types';
import { ForwardButton } from './forward-button';

/**
 * Looked up by categoryKey without a fallback, so each possible key needs an entry here. The
 * colour is set on the whole card: the heading, the glow and the bottom button inherit it, while
 * the parts with a text colour of their own don't.
 */
const categoryLooks = {
  momentum: { color: 'text-gain', Icon: TrendingUp },
  volume: { color: 'text-info', Icon: Flame },
  breakout: { color: 'text-violet', Icon: Rocket },
  pullback: { color: 'text-warn', Icon: Target },
  ai: { color: 'text-gain', Icon: Sparkles },
};

/**
 * The lower bounds are inclusive: 85 is 'stroke-gain', 84 is 'stroke-info', 55 is 'stroke-warn'
 * and 54 is 'stroke-muted'.
 */
function ringColor(score: number): string {
  if (score >= 85) return 'stroke-gain';
  if (score >= 70) return 'stroke-info';
  return score >= 55 ? 'stroke-warn' : 'stroke-muted';
}

/**
 * A pathLength of 100 makes the score the length of the dash, so 72 fills 72% of the ring. SVG
 * starts a circle at three o'clock, and the quarter turn back moves the start to the top. The
 * radius of 18 plus half the stroke is 19.75, just inside the box of 40.
 */
function AiScoreRing({ score }: { score: number }) {
  return (
    <span className="relative grid size-10 shrink-0 place-content-center text-center">
      <svg
        aria-hidden
        viewBox="0 0 40 40"
        fill="none"
        strokeWidth={3.5}
        className="absolute inset-0 -rotate-90"
      >
        <circle cx={20} cy={20} r={18} className="stroke-track" />
        <circle
          cx={20}
          cy={20}
          r={18}
          pathLength={100}
          strokeDasharray={`${score} 100`}
          className={ringColor(score)}
        />
      </svg>
      <span className="figure text-sm leading-none font-semibold">{score}</span>
      <span className="text-[8px] leading-none text-muted">AI</span>
    </span>
  );
}

type OnOpen = (symbol: string) => void;

/**
 * The card spans five rows of the outer grid and its five children take one each, so headings,
 * prices and buttons line up across neighbouring cards however long the reasons are. Adding or
 * removing a child means changing row-span-5 too. A price of 0 is shown as absent, like no price
 * at all. Reasons are keyed by their text, so they must differ within a card.
 */
function OpportunityCard({ opp, onOpen }: { opp: OpportunityPick; onOpen: OnOpen }) {
  const { strings, label, language } = useMarketTexts();
  const { color, Icon } = categoryLooks[opp.categoryKey];
  // Shared by the symbol button and the button at the bottom, so both lead to the same place.
  const open = () => onOpen(opp.symbol);
  return (
    <li
      className={classNames(
        'row-span-5 grid min-w-0 grid-cols-1 grid-rows-subgrid gap-2 rounded-md border border-line bg-card p-3 shadow-card',
        // A faint glow in the category's colour.
        'bg-radial-[at_100%_0%] from-current/8 to-transparent to-70%',
        color,
      )}
    >
      <h3 className="flex gap-1.5 text-xs font-medium">
        <Icon size={13} aria-hidden className="mt-px shrink-0" />
        {label(opp.category)}
      </h3>
      <button
        type="button"
        onClick={open}
        className="flex items-center justify-between gap-1 text-start text-ink"
      >
        <span className="flex min-w-0 flex-col items-start">
          <span className="figure text-lg font-semibold">{opp.symbol}</span>
          <bdi title={opp.name} className="max-w-full truncate text-xs text-muted">
            {opp.name}
          </bdi>
        </span>
        <AiScoreRing score={opp.aiScore} />
      </button>
      <p className="flex flex-col items-start">
        <span
          className={classNames('figure text-lg font-semibold', changeColor(opp.changePercent))}
        >
          {formatSignedPercent(opp.changePercent)}
        </span>
        <span className="figure text-sm text-soft">
          {opp.price ? formatMoney(opp.price) : absentFigure}
        </span>
      </p>
      <ul className="space-y-1 text-xs text-soft">
        {opp.reasons.map((reason) => (
          <li key={reason} className="flex gap-1.5">
            <span
              className={classNames(
                'mt-1.5 size-1 shrink-0 rounded-full',
                opp.positive ? 'bg-gain' : 'bg-warn',
              )}
            />
            {localizeReason(reason, language)}
          </li>
        ))}
      </ul>
      <ForwardButton size="small" className="text-inherit!" onClick={open}>
        {strings.viewAnalysis}
      </ForwardButton>
    </li>
  );
}

interface TopOpportunitiesProps {
  picks: OpportunityPick[];
  asOfLabel: string | null;
  /**
   * Tells a scan whose rows led to no pick from having no rows at all. It affects just the texts
   * of the empty state.
   */
  hasRows: boolean;
  loading: boolean;
  onOpen: OnOpen;
}

/**
 * Picks stay on screen while a new scan is loading, and the spinner appears only when there are
 * none. The time label is the reverse and needs picks to describe. Cards are keyed by categoryKey,
 * so the list may hold at most one pick per category.
 */
export function TopOpportunities({
  picks,
  asOfLabel,
  hasRows,
  loading,
  onOpen,
}: TopOpportunitiesProps) {
  const { strings } = useMarketTexts();
  // The title for when no scan is running. While loading it gives way to the scanning title, but
  // the text underneath still depends on hasRows alone.
  const idleTitle = hasRows ? strings.noOpportunities : strings.noValidatedRows;
  const emptyTitle = loading ? strings.scanningForValidated : idleTitle;
  return (
    <section aria-label={strings.topOpportunities}>
      <div className="mb-2 flex items-center gap-3">
        <h2 className="text-lg font-semibold">{strings.topOpportunities}</h2>
        {asOfLabel && picks.length > 0 && (
          <BidiText as="span" className="text-xs text-muted tabular-nums">
            {asOfLabel}
          </BidiText>
        )}
        {loading && picks.length === 0 && (
          <Spinner label={strings.scanningMarkets} className="text-sm" />
        )}
      </div>
      {picks.length > 0 ? (
        <ul className="grid gap-2 @xs:grid-cols-2 @2xl:grid-cols-5">
          {picks.map((pick) => (
            <OpportunityCard key={pick.categoryKey} opp={pick} onOpen={onOpen} />
          ))}
        </ul>
      ) : (
        <EmptyState title={emptyTitle} className="rounded-md border border-line bg-card">
          {hasRows ? strings.noneFavoursBuyer : strings.runScannerToPopulate}
        </EmptyState>
      )}
    </section>
  );
}
