import { useI18n } from '../i18n';
import { classNames, StatusDot, toneText } from '../ui';
import { shortProviderName } from './provider-name';
import { intentTones, type StatusSummary } from './status-summary';

const isSame = (left: string, right: string) =>
  left.trim().toLowerCase() === right.trim().toLowerCase();

interface StatusReadoutProps {
  summary: StatusSummary;
  /** For a narrow window: smaller, with shorter words. */
  compact?: boolean;
}

/** One state of the workspace, to be put into a `<dl>`. */
export function StatusReadout({ summary, compact = false }: StatusReadoutProps) {
  const { t } = useI18n();
  const { kind, label, detail, intent } = summary;
  const title = t(`layout.${kind}`);
  const isSession = kind === 'marketSession';
  const name = isSession ? label : shortProviderName(detail);

  function shortStatus(): string {
    if (isSession) return compact ? detail.replace(/ ET$/, '') : detail;
    return compact && kind === 'marketFeed' && label === t('layout.realtime') ? 'RT' : label;
  }
  const status = shortStatus();
  const tone = intentTones[intent];

  return (
    <div title={`${title}: ${label}${detail && ` - ${detail}`}`} className="min-w-0 flex-1 basis-0">
      <dt className="truncate text-xs tracking-wide text-muted uppercase">
        <span className="lang-text">{title}</span>
      </dt>
      <dd
        className={classNames(
          'flex items-center gap-2 font-medium whitespace-nowrap tabular-nums',
          compact && 'text-sm',
        )}
      >
        <span className="ms-1 flex">
          <StatusDot tone={tone} live={intent === 'online'} />
        </span>
        <span className="lang-text truncate">{name}</span>
        {status && !isSame(status, name) && (
          <>
            <span className="-mx-1 text-dim">·</span>
            <span className={classNames('lang-text truncate', toneText[tone])}>{status}</span>
          </>
        )}
      </dd>
    </div>
  );
}
