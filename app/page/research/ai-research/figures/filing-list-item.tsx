import { ArrowUpRight } from 'lucide-react';
import type { ResearchFiling } from '../../../../shared/research-snapshots';
import { Badge, ExternalLink, type Tone } from '../../../foundation/ui';
import { formatFilingDate } from '../parts/formatters';

/** Links to the filing's document. Without one, the label is muted text. */
export function FilingLink({ filing, label }: { filing: ResearchFiling; label: string }) {
  if (!filing.url) return <span className="text-sm text-muted">{label}</span>;
  return (
    <ExternalLink
      href={filing.url}
      className="inline-flex shrink-0 items-center gap-0.5 text-sm text-info"
    >
      {label} <ArrowUpRight size={13} />
    </ExternalLink>
  );
}

interface FilingListItemProps {
  filing: ResearchFiling;
  tone?: Tone;
  /** The date that the entry leads with. */
  date: string;
  note: string | false;
  className: string;
}

/** An entry of the filings list or the earnings timeline. */
export function FilingListItem({ filing, tone, date, note, className }: FilingListItemProps) {
  return (
    <li className={className}>
      <div className="flex items-center gap-3">
        <Badge tone={tone} className="min-w-12 justify-center uppercase">
          {filing.form}
        </Badge>
        <span className="font-medium tabular-nums">{formatFilingDate(date)}</span>
        <span className="flex-1 text-sm text-muted">{note}</span>
        {filing.url && <FilingLink filing={filing} label="Open" />}
      </div>
      {filing.description && (
        <p className="ms-15 mt-0.5 line-clamp-2 text-soft">{filing.description}</p>
      )}
    </li>
  );
}
