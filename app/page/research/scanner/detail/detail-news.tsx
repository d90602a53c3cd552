/*
 * Lists a row's news as linked items, with the count in the panel's title. While the list is
 * empty, one line tells whether the news is still loading or there is none.
 */
import type { ScannerNewsItem } from '../../../../shared/scanner';
import { detectTextDirection, useI18n } from '../../../foundation/i18n';
import { ExternalLink, Panel } from '../../../foundation/ui';
import { formatRelativeAge } from '../figures';
import { useScannerStrings } from '../strings';

function NewsItem({
  item: { title, description, publisher, publishedAt, link },
}: {
  item: ScannerNewsItem;
}) {
  // The age can be empty, so the separator below needs both a publisher and an age. The item's
  // direction follows its title, and the `bdi` keeps the age readable inside it.
  const age = formatRelativeAge(publishedAt, useI18n().language);
  return (
    <ExternalLink
      href={link}
      className="block no-underline! transition-colors [a&]:hover:bg-white/3"
    >
      <div dir={detectTextDirection(title)} className="px-4 py-2.5">
        <p className="font-medium">{title}</p>
        {description && <p className="mt-0.5 line-clamp-3 text-sm text-soft">{description}</p>}
        <p className="mt-1 text-xs text-muted">
          {publisher}
          {publisher && age && ' · '}
          <bdi>{age}</bdi>
        </p>
      </div>
    </ExternalLink>
  );
}

export function DetailNews({ news, loading }: { news: ScannerNewsItem[]; loading: boolean }) {
  const strings = useScannerStrings();
  // Items that are already there stay visible during loading. The index can serve as the key
  // because the items hold no state.
  return (
    <Panel flush title={strings.news} note={`(${news.length})`}>
      <div className="divide-y divide-line">
        {news.map((item, index) => (
          <NewsItem key={index} item={item} />
        ))}
        {news.length === 0 && (
          <p className="p-4 text-muted">{loading ? strings.loadingNews : strings.noNews}</p>
        )}
      </div>
    </Panel>
  );
}
