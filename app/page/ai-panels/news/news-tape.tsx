/*
 * Lists the news headlines, with the first one emphasized as the lead. NewsTape picks one of three
 * views: the items, placeholder bars during the first load, or a message that there are none.
 * NewsTapeItem lays out one headline with its source, age, link, summary and local time. The
 * language choice is made by the caller, which passes items already translated and the matching
 * text direction.
 */
import { Clock, ExternalLinkIcon } from 'lucide-react';
import type { RealtimeNewsFeedItem } from '../../../shared/realtime-news';
import { useI18n } from '../../foundation/i18n';
import { classNames, ExternalLink, SkeletonBar, StatusDot } from '../../foundation/ui';
import { Prose } from '../parts/prose';
import { newsSourceLabel, truncateWithEllipsis } from './news-texts';
import type { NewsTimes } from './use-news-times';

interface NewsTapeItemProps {
  item: RealtimeNewsFeedItem;
  /**
   * The lead gets a larger title, an accent and longer limits for its title and summary.
   */
  isLead: boolean;
  dir: 'ltr' | 'rtl';
  times: NewsTimes;
}

function NewsTapeItem({ item, isLead, dir, times }: NewsTapeItemProps) {
  // Only the shown title is cut. The summary below is compared with the full title, so a summary
  // that merely repeats a long title is still left out.
  const title = truncateWithEllipsis(item.title, isLead ? 190 : 150);
  return (
    <li
      dir={dir}
      className={classNames(
        'flex flex-col gap-1 border-s-2 px-4 py-2.5 wrap-anywhere',
        isLead ? 'border-s-accent bg-accent/4' : 'border-s-transparent',
      )}
    >
      <div className="flex items-center gap-2 text-xs text-muted">
        {isLead && <StatusDot tone="gain" />}
        <bdi className="truncate font-medium text-soft">{newsSourceLabel(item)}</bdi>
        <Clock size={11} aria-hidden className="ms-auto shrink-0" />
        <span className="shrink-0">{times.relative(item.publishedAtUtc)}</span>
      </div>
      <h3 className={classNames('font-medium', isLead && 'text-lg')}>
        <ExternalLink href={item.entryUrl || item.originUrl}>
          <Prose text={title} />
          <ExternalLinkIcon
            size={12}
            aria-hidden
            className="ms-1.5 hidden text-muted in-[a]:inline"
          />
        </ExternalLink>
      </h3>
      {item.summary && item.summary !== item.title && (
        <p className="text-sm text-soft">
          <Prose text={truncateWithEllipsis(item.summary, isLead ? 150 : 110)} />
        </p>
      )}
      <p className="text-xs text-muted">{times.local(item.publishedAtUtc)}</p>
    </li>
  );
}

interface NewsTapeProps extends Pick<NewsTapeItemProps, 'dir' | 'times'> {
  /**
   * The order matters: the first item becomes the lead.
   */
  items: readonly RealtimeNewsFeedItem[];
  loading: boolean;
  /** Whether the items are filtered by publisher. */
  isFiltered: boolean;
}

export function NewsTape({ items, loading, isFiltered, dir, times }: NewsTapeProps) {
  const { t } = useI18n();
  // Items win over `loading`, so headlines that are already there never give way to placeholders.
  if (items.length > 0) {
    return (
      <ul className="max-h-96 divide-y divide-line overflow-y-auto rounded-sm border border-line">
        {items.map((item, index) => (
          <NewsTapeItem
            key={item.itemUid}
            isLead={index === 0}
            item={item}
            dir={dir}
            times={times}
          />
        ))}
      </ul>
    );
  }
  // Four bars, roughly as tall as a headline, hold the space while nothing has arrived.
  if (loading) return [1, 2, 3, 4].map((row) => <SkeletonBar key={row} className="h-14" />);
  return (
    <p className="py-6 text-center text-sm text-muted">
      {t(isFiltered ? 'realtimeNews.noHeadlinesPublisher' : 'realtimeNews.noHeadlines')}
    </p>
  );
}
