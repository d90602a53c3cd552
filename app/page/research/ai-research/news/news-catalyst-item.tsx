/*
 * Shows one news item as a card with its directional bias, origin, age and score. The age is
 * worked out on each render from a shared clock, so it moves on without new data. Optional parts
 * such as the summary are left out when empty, while a missing source or score shows a
 * placeholder.
 */
import type { NewsCatalystItem as Catalyst } from '../../../../shared/news-catalysts';
import { toMilliseconds } from '../../../../shared/value-readers';
import { absentFigure } from '../../../foundation/format';
import { useMinuteClock } from '../../../foundation/layout';
import { Badge, ExternalLink, type Tone } from '../../../foundation/ui';
import { joinFacts } from '../parts/formatters';

/**
 * A bias that isn't listed here gets the `closed` tone, yet its text is still shown.
 */
const biasTones = new Map<string, Tone>([
  ['bullish', 'gain'],
  ['bearish', 'loss'],
  ['mixed', 'warn'],
  ['neutral', 'neutral'],
]);

/** Null for a date without a time. */
function formatNewsAge(publishedAt: string, now: Date): string | null {
  // The colon stands for a time of day. A bare date has no exact moment, so an age in minutes or
  // hours would be made up.
  const published = publishedAt.includes(':') ? toMilliseconds(publishedAt) : null;
  if (published === null) return null;
  // A publication time ahead of the user's clock counts as `0m ago` instead of a negative age.
  const minutes = Math.max(0, Math.floor((now.getTime() - published) / 60_000));
  if (minutes < 60) return `${minutes}m ago`;
  const hours = Math.floor(minutes / 60);
  // Units are rounded down: 1,500 minutes are 25 hours, which gives `1d ago`.
  return hours < 24 ? `${hours}h ago` : `${Math.floor(hours / 24)}d ago`;
}

export function NewsCatalystItem({ item }: { item: Catalyst }) {
  const now = useMinuteClock();
  return (
    <li className="flex flex-col gap-1.5 rounded-sm border border-line bg-raised p-3">
      <div className="flex items-start justify-between gap-3">
        <ExternalLink href={item.url} className="text-lg font-medium">
          {item.title}
        </ExternalLink>
        <Badge tone={biasTones.get(item.directionalBias) ?? 'closed'} className="uppercase">
          {item.directionalBias}
        </Badge>
      </div>
      <p className="flex flex-wrap items-center gap-2 text-sm text-muted">
        {joinFacts(
          item.source || absentFigure,
          item.publishedAtEt,
          formatNewsAge(item.publishedAt, now),
        )}
        {item.catalystType && <Badge>{item.catalystType}</Badge>}
        <span>score {item.relevanceScore ?? absentFigure}</span>
      </p>
      {item.summary && <p className="text-soft">{item.summary}</p>}
      {item.whyItMatters && (
        <p className="text-muted italic">Why it matters: {item.whyItMatters}</p>
      )}
    </li>
  );
}
