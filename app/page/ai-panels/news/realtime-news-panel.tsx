/*
 * Shows the live headlines in a collapsible section whose header stays visible with the latest
 * one. The parent owns the data and handles refreshes, the publisher choice and the setup; this
 * component keeps only whether the panel is open, whether the brief is shown and whether Hebrew is
 * on. Two hooks adjust that state during rendering when the props or the language change. The
 * items are translated once, and both the header and NewsTape use the result. An error appears
 * either above the headlines or in the setup card, depending on which of them applies.
 */
import { ChevronDown, Languages, Newspaper, RefreshCw, Sparkles } from 'lucide-react';
import { useState } from 'react';
import type {
  RealtimeNewsFeedBrief,
  RealtimeNewsFeedItem,
  RealtimeNewsSetupStatus,
} from '../../../shared/realtime-news';
import { toMilliseconds } from '../../../shared/value-readers';
import { useI18n } from '../../foundation/i18n';
import { Badge, Button, classNames, Notice, SelectField, StatusDot } from '../../foundation/ui';
import { Prose } from '../parts/prose';
import { NewsBrief } from './news-brief';
import { NewsFailure } from './news-failure';
import { NewsTape } from './news-tape';
import { newsSourceLabel, truncateWithEllipsis } from './news-texts';
import { RealtimeNewsSetupCard } from './setup-card';
import { useNewsTimes } from './use-news-times';

interface RealtimeNewsPanelProps {
  /** Newest first. */
  items: readonly RealtimeNewsFeedItem[];
  /** True only for the first load; later ones set `refreshing`. */
  loading: boolean;
  refreshing: boolean;
  /**
   * Also steers the layout: 'x_login_required' brings up the setup card.
   */
  errorCode: string | null;
  /** The server's own words for the error. */
  errorReason?: string;
  brief: RealtimeNewsFeedBrief | null;
  /**
   * Null while the setup is unknown; the panel then neither shows the card nor asks for a
   * connection.
   */
  setup: RealtimeNewsSetupStatus | null;
  setupBusy: boolean;
  publisherOptions: readonly { id: string; label: string }[];
  /** Empty for all publishers. */
  selectedPublisherId: string;
  onPublisherChange: (id: string) => void;
  onRefresh: () => void;
  onSetupSave: (handles: string[]) => void;
  onSetupConnect: (handles: string[]) => void;
  onOpenSettings: () => void;
}

const HOUR_MS = 3_600_000;

/** Starts collapsed, and expands when a new headline replaces a known first one. */
function useExpanded(leadUid: string | undefined) {
  const [isOpen, setOpen] = useState(false);
  const [seenUid, setSeenUid] = useState(leadUid);
  // Setting state while rendering makes React render again at once, before anything is painted.
  // The uid must be stored here, or the condition would stay true and loop. An empty list is
  // ignored and keeps the old uid, so the same headline coming back doesn't expand the panel.
  if (leadUid && leadUid !== seenUid) {
    setSeenUid(leadUid);
    // Without a known headline, this is the first load, which leaves the panel collapsed.
    if (seenUid) setOpen(true);
  }
  return [isOpen, setOpen] as const;
}

/** Follows the interface language. The user's toggle lasts until that or `isAvailable` changes. */
function useHebrewMode(isAvailable: boolean) {
  const { language } = useI18n();
  // Kept together in one state, so that the toggle can be dropped as soon as the language or the
  // availability it was made under is out of date.
  const initial = { language, isAvailable, isOn: isAvailable && language === 'he' };
  const [mode, setMode] = useState(initial);
  // When translations arrive under 'he', `isAvailable` goes from false to true and Hebrew turns
  // on. When they disappear, it turns off, even if the user had chosen it. The new state matches
  // both values, so this runs once per change.
  if (mode.language !== language || mode.isAvailable !== isAvailable) setMode(initial);
  return [mode.isOn, () => setMode({ ...mode, isOn: !mode.isOn })] as const;
}

/**
 * Falls back field by field, so an item with only a translated title keeps its original summary.
 * The uid is unchanged, and with it the list key.
 */
const toHebrew = (item: RealtimeNewsFeedItem): RealtimeNewsFeedItem => ({
  ...item,
  title: item.titleHe || item.title,
  summary: item.summaryHe || item.summary,
});

/** The collapsible feed of live headlines, with its AI brief and the setup of X. */
export function RealtimeNewsPanel(props: RealtimeNewsPanelProps) {
  const { items, loading, refreshing, errorCode, brief, setup, selectedPublisherId } = props;
  const { t } = useI18n();
  const times = useNewsTimes();
  const error = errorCode && <NewsFailure code={errorCode} reason={props.errorReason ?? ''} />;
  // Uses the uid of the untranslated list, so switching the language never counts as a new
  // headline.
  const [isOpen, setOpen] = useExpanded(items[0]?.itemUid);
  const [isBriefShown, setBriefShown] = useState(false);
  // One translated field anywhere is enough. This also enables the language button.
  const hasHebrew =
    Boolean(brief?.overviewMarkdownHe) || items.some((item) => item.titleHe || item.summaryHe);
  const [inHebrew, toggleHebrew] = useHebrewMode(hasHebrew);

  const shownItems = inHebrew ? items.map(toHebrew) : items;
  const [lead] = shownItems;
  // Counts distinct source labels among the given items, so two headlines from 'Wire' are one
  // feed.
  const feedCount = new Set(items.map(newsSourceLabel)).size;
  const publisher = props.publisherOptions.find(({ id }) => id === selectedPublisherId);
  const needsSetup = setup !== null && setup.state !== 'connected';
  // A chosen publisher or a first load hides the card. Otherwise it shows if X isn't connected, if
  // there are no headlines, or if a refresh asked for a sign-in, even when the setup still says
  // 'connected'.
  const showsSetup =
    setup !== null &&
    !selectedPublisherId &&
    !loading &&
    (needsSetup || !lead || errorCode === 'x_login_required');
  // Without a lead or a readable time this is 0, the start of 1970, which is far too old to count
  // as live.
  const publishedAt = toMilliseconds(lead?.publishedAtUtc) ?? 0;
  // Compares with the hook's clock. A time slightly in the future gives a negative age and counts
  // as live too.
  const isLive = times.now - publishedAt < HOUR_MS;

  const emptyText = needsSetup ? 'realtimeNews.connectX' : 'realtimeNews.emptyLoaded';

  const header = (
    <button
      type="button"
      aria-expanded={isOpen}
      onClick={() => setOpen(!isOpen)}
      className="flex w-full items-center gap-3 px-4 py-2 hover:bg-white/2 focus-visible:-outline-offset-2"
    >
      <span className="relative shrink-0 text-muted">
        <Newspaper size={16} aria-hidden />
        {isLive && (
          <span className="absolute -top-1 -right-1 flex">
            <StatusDot tone="gain" live />
          </span>
        )}
      </span>
      <span className="flex min-w-0 flex-1 flex-col items-start">
        <span className="flex flex-wrap items-center gap-x-2">
          <span className="font-semibold">{t('realtimeNews.title')}</span>
          {feedCount > 0 && <Badge>{t('realtimeNews.feeds', { count: feedCount })}</Badge>}
          {publisher && <Badge tone="info">{publisher.label}</Badge>}
          {needsSetup && !lead && !loading && <Badge tone="warn">{t('realtimeNews.setup')}</Badge>}
        </span>
        {lead ? (
          <span dir={inHebrew ? 'rtl' : 'ltr'} className="max-w-full truncate text-sm text-muted">
            <bdi>{times.relative(lead.publishedAtUtc)}</bdi> ·{' '}
            <Prose text={truncateWithEllipsis(lead.title, 92)} />
          </span>
        ) : (
          <span className="max-w-full truncate text-sm text-muted">
            {t(loading ? 'realtimeNews.loadingTape' : emptyText)}
          </span>
        )}
      </span>
      <ChevronDown
        size={16}
        aria-hidden
        className={classNames('shrink-0 text-muted', isOpen && 'rotate-180')}
      />
    </button>
  );

  const toolbar = (
    <div className="flex flex-wrap items-center gap-2">
      <span className="me-auto text-sm font-medium text-muted">{t('realtimeNews.liveTape')}</span>
      <Button icon={<Sparkles size={14} />} onClick={() => setBriefShown(!isBriefShown)}>
        {t(isBriefShown ? 'realtimeNews.hideBrief' : 'realtimeNews.showBrief')}
      </Button>
      <SelectField
        label={t('realtimeNews.publisher')}
        labelHidden
        value={selectedPublisherId}
        onChange={props.onPublisherChange}
        options={[
          { value: '', label: t('realtimeNews.allPublishers') },
          ...props.publisherOptions.map(({ id, label }) => ({ value: id, label })),
        ]}
        className="relative w-40 whitespace-nowrap *:overflow-clip"
      />
      <Button icon={<RefreshCw size={14} />} busy={refreshing} onClick={props.onRefresh}>
        {t(refreshing ? 'realtimeNews.refreshing' : 'realtimeNews.refresh')}
      </Button>
      <Button icon={<Languages size={14} />} disabled={!hasHebrew} onClick={toggleHebrew}>
        {t(inHebrew ? 'common.english' : 'common.hebrew')}
      </Button>
    </div>
  );

  // The card gets the error to show, except for 'x_login_required', because the card itself asks
  // for the sign-in. The notice above the headlines is left out while the card is there, so an
  // error doesn't appear twice.
  const setupCard = showsSetup && (
    <RealtimeNewsSetupCard
      setup={setup}
      busy={props.setupBusy}
      error={errorCode === 'x_login_required' ? null : error}
      onSaveHandles={props.onSetupSave}
      onConnect={props.onSetupConnect}
      onRefresh={props.onRefresh}
      onOpenSettings={props.onOpenSettings}
    />
  );

  // The content is mounted only while the panel is open, so closing it discards state inside, such
  // as a collapsed brief. The open state and the language choice live above and survive.
  return (
    <section
      aria-label={t('realtimeNews.title')}
      className="overflow-clip rounded-md border border-line bg-card shadow-card"
    >
      {header}
      {isOpen && (
        <div className="flex flex-col gap-3 border-t border-line p-3">
          {isBriefShown && (
            <NewsBrief brief={brief} inHebrew={inHebrew} refreshing={refreshing} times={times} />
          )}
          {toolbar}
          {!showsSetup && <Notice>{error}</Notice>}
          <NewsTape
            items={shownItems}
            loading={loading}
            isFiltered={Boolean(selectedPublisherId)}
            dir={inHebrew ? 'rtl' : 'ltr'}
            times={times}
          />
          {setupCard}
        </div>
      )}
    </section>
  );
}
