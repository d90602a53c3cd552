/*
 * Shows the AI brief of the news feed as a box with a toggle button, a one-line preview and a
 * body. NewsBrief first settles which text to use, Hebrew or the default, and both the preview and
 * the body follow from that choice. The body goes through renderBriefMarkdown, which cleans up the
 * lines and hands them to BriefLine one at a time. Without a text, the box stays in place and says
 * whether a brief is being made. Its only state is whether it is open.
 */
import { ChevronDown, Sparkles } from 'lucide-react';
import { useState } from 'react';
import type { RealtimeNewsFeedBrief } from '../../../shared/realtime-news';
import { useI18n } from '../../foundation/i18n';
import { Badge, classNames } from '../../foundation/ui';
import { Prose } from '../parts/prose';
import { truncateWithEllipsis } from './news-texts';
import type { NewsTimes } from './use-news-times';

function BriefLine({ line }: { line: string }) {
  if (!line) return <div className="h-1" />;
  // A '### ' line doesn't match here, because its third character is '#' and not a space, so the
  // two heading tests could stand in either order.
  if (line.startsWith('## ')) {
    return (
      <h4 className="text-xs font-semibold tracking-wide text-accent uppercase">{line.slice(3)}</h4>
    );
  }
  if (line.startsWith('### ')) return <h5 className="font-semibold text-ink">{line.slice(4)}</h5>;
  if (line.startsWith('- '))
    return (
      <p className="ms-4 list-item marker:text-accent">
        <Prose text={line.slice(2)} />
      </p>
    );
  return (
    <p>
      <Prose text={line} />
    </p>
  );
}

/**
 * Renders the brief's subset of Markdown: two heading levels, bullets, paragraphs and single blank
 * lines.
 */
function renderBriefMarkdown(text: string) {
  // Trimming comes before the filter, because a line holding only '\r' or spaces must count as
  // blank. A blank line stays only if the line before it has text, which drops leading blanks and
  // shortens runs: 'a', '', '', 'b' becomes 'a', '', 'b'.
  return text
    .split('\n')
    .map((line) => line.trimEnd())
    .filter((line, index, lines) => line || lines[index - 1])
    .map((line, index) => <BriefLine key={index} line={line} />);
}

/**
 * Strips heading and bullet marks, then takes the first line that still has text: '## Movers'
 * gives 'Movers', and a line of only '---' is skipped. The result is empty if no line has text.
 */
function previewOf(text: string): string {
  const lines = text.split('\n').map((line) => line.replace(/^#*\s*-*\s*/, '').trim());
  return truncateWithEllipsis(lines.find(Boolean) ?? '', 140);
}

interface NewsBriefProps {
  brief: RealtimeNewsFeedBrief | null;
  inHebrew: boolean;
  refreshing: boolean;
  times: NewsTimes;
}

/** The AI summary of the feed, expanded on mount. */
export function NewsBrief({ brief, inHebrew, refreshing, times }: NewsBriefProps) {
  const { t } = useI18n();
  const [isOpen, setOpen] = useState(true);
  // An empty translation is falsy, so the text falls back to the default one. The direction below
  // depends on this value and not on `inHebrew`, which keeps the fallback left to right.
  const hebrewText = inHebrew && brief?.overviewMarkdownHe;
  const text = hebrewText || brief?.overviewMarkdown;
  // A text made only of marks has an empty preview, so a general message takes its place.
  const preview = text
    ? previewOf(text) || t('realtimeNews.savedBriefReady')
    : t(refreshing ? 'realtimeNews.generatingBrief' : 'realtimeNews.runRefreshBrief');

  const body =
    brief && text ? (
      <>
        <p className="text-xs text-muted">
          {[
            times.relative(brief.generatedAtUtc),
            t('realtimeNews.briefSourceCount', { count: brief.sourceCount }),
            t('realtimeNews.briefHeadlineCount', { count: brief.itemCount }),
            t('realtimeNews.briefLatestPerFeed', { count: brief.latestPerFeed }),
          ].join(' · ')}
        </p>
        <div
          dir={hebrewText ? 'rtl' : 'ltr'}
          className="flex flex-col gap-1 text-soft wrap-anywhere"
        >
          {renderBriefMarkdown(text)}
        </div>
        <p className="flex justify-between gap-3 text-xs text-muted">
          <span>{times.local(brief.generatedAtUtc)}</span>
          {brief.model && <span className="figure">{brief.model}</span>}
        </p>
      </>
    ) : (
      <p className="text-sm text-muted">
        {t(refreshing ? 'realtimeNews.noSavedBriefRefreshing' : 'realtimeNews.noSavedBrief')}
      </p>
    );

  return (
    <div className="rounded-sm border border-line bg-raised/50">
      <button
        type="button"
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
        className="flex w-full items-center gap-3 rounded-sm px-3 py-2 text-start"
      >
        <Sparkles size={14} aria-hidden className="shrink-0 text-violet" />
        <span className="flex min-w-0 flex-1 flex-col items-start">
          <span className="flex items-center gap-2">
            <span className="font-semibold">{t('realtimeNews.aiMarketBrief')}</span>
            {brief?.provider && <Badge tone="violet">{brief.provider.replace('_', ' ')}</Badge>}
          </span>
          <Prose text={preview} className="max-w-full truncate text-sm text-muted" />
        </span>
        {brief?.generatedAtUtc && <Badge>{times.relative(brief.generatedAtUtc)}</Badge>}
        <ChevronDown
          size={14}
          aria-hidden
          className={classNames('shrink-0 text-muted', isOpen && 'rotate-180')}
        />
      </button>
      {isOpen && <div className="flex flex-col gap-2 border-t border-line p-3">{body}</div>}
    </div>
  );
}
