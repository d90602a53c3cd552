import { ArrowUp, ChevronDown, Newspaper, RefreshCw } from 'lucide-react';
import { useEffect, useRef, type ReactNode, type RefObject } from 'react';
import type { AccountName } from '../../../shared/broker-records';
import type { DailyBriefingRecord } from '../../../shared/daily-briefings';
import {
  BidiText,
  isTextKey,
  localeForLanguage,
  useI18n,
  WrittenText,
} from '../../foundation/i18n';
import { Badge, Button, classNames, Spinner } from '../../foundation/ui';
import { BriefSections, type PortfolioFigures } from './brief-sections';
import { moodTonePalette, readBriefing, type Briefing } from './read-briefing';
import { useDailyBrief } from './use-daily-brief';

/** The latest brief may be in the other language. */
const directionOf = ({ language }: DailyBriefingRecord) => (language === 'he' ? 'rtl' : 'ltr');

interface HeaderProps extends ReturnType<typeof useDailyBrief> {
  brief: Briefing | null;
  /** Scrolls to the start of the brief. */
  onRead: () => void;
}

function Header({ record, brief, jobPhase, isCollapsed, isUnseen, toggle, onRead }: HeaderProps) {
  const { t } = useI18n();
  const isAbove = isUnseen && !isCollapsed;
  const progressKey = `briefing.generating.${jobPhase ?? 'default'}` as const;
  return (
    <button
      type="button"
      aria-expanded={!isCollapsed}
      onClick={isAbove ? onRead : toggle}
      // Sticks to the column's edge, above its padding, where the text would show through.
      className="sticky -top-3 z-10 flex h-10 w-full items-center gap-2.5 overflow-hidden bg-card px-4 text-start -outline-offset-2 hover:bg-raised"
    >
      <Newspaper size={15} className="shrink-0 text-violet" />
      <span className="shrink-0 font-semibold">{t('briefing.title')}</span>
      {record && (
        <span className={classNames('truncate text-sm text-muted', jobPhase && '@max-2xl:hidden')}>
          {t(`briefing.phase.${record.phase}`)}
          <span className="@max-md:hidden">
            {' '}
            · <bdi>{record.tradingDate}</bdi>
          </span>
        </span>
      )}
      {brief && (
        <Badge tone={moodTonePalette[brief.tone]}>{t(`briefing.mood.${brief.tone}`)}</Badge>
      )}
      <BidiText
        as="span"
        dir={record ? directionOf(record) : undefined}
        className="min-w-0 flex-1 truncate text-soft"
      >
        {isCollapsed && brief?.headline}
      </BidiText>
      {jobPhase && (
        <span role="status" className="flex min-w-0 items-center gap-2 text-sm text-soft">
          <Spinner />
          <span className="truncate">
            {t(isTextKey(progressKey) ? progressKey : 'briefing.generating.default')}
          </span>
        </span>
      )}
      {isAbove ? (
        <span className="flex shrink-0 items-center gap-1.5 font-medium text-accent">
          {t('briefing.ready')}
          <ArrowUp size={15} aria-hidden />
        </span>
      ) : (
        <ChevronDown
          size={16}
          className={classNames('shrink-0 text-muted transition', !isCollapsed && 'rotate-180')}
        />
      )}
    </button>
  );
}

const rowLooks = {
  plain: 'text-soft',
  warning: 'rounded-sm border border-warn/25 bg-warn/8 px-3 py-2 text-warn',
  error: 'rounded-sm border border-loss/25 bg-loss/8 px-3 py-2 text-loss',
  footer: 'border-t border-line pt-3 text-xs text-muted',
};

interface ActionRowProps {
  look: keyof typeof rowLooks;
  text: string;
  /** Its button. */
  children: ReactNode;
}

const ActionRow = ({ look, text, children }: ActionRowProps) => (
  <div className={classNames('flex items-center justify-between gap-3', rowLooks[look])}>
    <p role={look === 'error' ? 'alert' : undefined}>
      <WrittenText>{text}</WrittenText>
    </p>
    {children}
  </div>
);

interface DailyBriefPanelProps {
  /** Returns the portfolio, positions and watchlist that the agent writes about. */
  buildBriefingContext: () => object;
  /** The active account; undefined while unknown. */
  account: AccountName | undefined;
  /** Briefs can't be generated before the account and the first prices are loaded. */
  contextReady: boolean;
  onAskCopilot: (question: string) => void;
  /** Null until the account has loaded. */
  portfolioSnapshot: PortfolioFigures | null;
}

interface TopOfBriefProps {
  ref: RefObject<HTMLDivElement | null>;
  isAwaited: boolean;
  onSeen: () => void;
}

/** Calls back when the top of the card scrolls into view, while that is needed. */
function TopOfBrief({ ref, isAwaited, onSeen }: TopOfBriefProps) {
  useEffect(() => {
    if (!isAwaited) return;
    const observer = new IntersectionObserver(([entry]) => entry?.isIntersecting && onSeen());
    observer.observe(ref.current!);
    return () => observer.disconnect();
  }, [ref, isAwaited, onSeen]);
  return <div ref={ref} className="scroll-mt-4" />;
}

/** A collapsible card with the agent's brief for the current phase of the trading day. */
export function DailyBriefPanel({
  buildBriefingContext,
  account,
  contextReady,
  ...sections
}: DailyBriefPanelProps) {
  const { t, language } = useI18n();
  const state = useDailyBrief(buildBriefingContext, account);
  const { record, newerPhase, isLoading, jobPhase, error, generateDailyBrief } = state;
  const brief = record && readBriefing(record, account);
  const top = useRef<HTMLDivElement>(null);
  const isCurrent = newerPhase === null && brief?.coversAccount === true;
  const generate = { disabled: !contextReady, onClick: () => void generateDailyBrief() };
  const formatTime = (time: string) =>
    new Date(time).toLocaleTimeString(localeForLanguage(language), {
      hour: '2-digit',
      minute: '2-digit',
    });

  return (
    <section
      aria-label={t('briefing.title')}
      className="@container overflow-clip rounded-md border border-line bg-card shadow-card"
    >
      <TopOfBrief ref={top} isAwaited={state.isUnseen} onSeen={state.markSeen} />
      <Header
        {...state}
        brief={brief}
        onRead={() => top.current!.scrollIntoView({ behavior: 'smooth' })}
      />
      {!state.isCollapsed && (
        <div className="space-y-4 border-t border-line p-4 wrap-anywhere empty:hidden">
          {isLoading && <Spinner label={t('briefing.loading')} />}
          {error && (
            <ActionRow look="error" text={error}>
              <Button size="small" onClick={generate.onClick}>
                {t('briefing.retry')}
              </Button>
            </ActionRow>
          )}
          {!isLoading && !error && !record && !jobPhase && (
            <ActionRow look="plain" text={t('briefing.empty')}>
              <Button tone="primary" {...generate}>
                {t('briefing.generate')}
              </Button>
            </ActionRow>
          )}
          {record && !isCurrent && !jobPhase && (
            <ActionRow
              look="warning"
              text={
                newerPhase
                  ? t('briefing.staleHint', { phase: t(`briefing.phase.${newerPhase}`) })
                  : t('briefing.otherAccount')
              }
            >
              <Button size="small" {...generate}>
                {t('briefing.refresh')}
              </Button>
            </ActionRow>
          )}
          {record && brief && (
            <>
              <BriefSections brief={brief} dir={directionOf(record)} {...sections} />
              <ActionRow
                look="footer"
                text={`${t('briefing.disclaimer')} · ${t('briefing.generatedAt', { time: formatTime(record.generatedAt) })}`}
              >
                <Button
                  size="small"
                  tone="quiet"
                  icon={<RefreshCw size={13} />}
                  busy={jobPhase !== null}
                  disabled={!contextReady}
                  onClick={() => void generateDailyBrief(isCurrent)}
                >
                  {t('briefing.refresh')}
                </Button>
              </ActionRow>
            </>
          )}
        </div>
      )}
    </section>
  );
}
