/*
 * Draws one status as a term with its value: a coloured dot, a name and, if it says something
 * else, a status word. The intent selects the tone of both dot and word, and a path turns the
 * value into a link.
 */
import { Link } from 'react-router';
import { useI18n } from '../i18n';
import { classNames, StatusDot, toneText } from '../ui';
import { shortProviderName } from './provider-name';
import { intentTones, type StatusSummary } from './status-summary';

/**
 * Lets the status be left out when it repeats the name. Without a provider, both are usually the
 * label, so "Connected" appears once.
 */
const isSame = (left: string, right: string) =>
  left.trim().toLowerCase() === right.trim().toLowerCase();

interface StatusReadoutProps {
  summary: StatusSummary;
  /** For a narrow window: smaller, with shorter words. */
  compact?: boolean;
}

/** One status of the workspace. Render it inside a `<dl>`. */
export function StatusReadout({ summary, compact = false }: StatusReadoutProps) {
  const { t } = useI18n();
  const { kind, label, detail, intent, provider, path } = summary;
  const title = t(`layout.${kind}`);
  const isSession = kind === 'marketSession';
  // With a provider the result reads like "IBKR · Paper"; otherwise the label takes the name's
  // place.
  const name = provider === undefined ? label : shortProviderName(provider);

  function shortStatus(): string {
    // The session's label is already its name, so the time serves as the status: "09:30 ET", or
    // "09:30" when compact.
    if (isSession) return compact ? detail.replace(/ ET$/, '') : detail;
    // Compared with the translated text, so it works in any language. A label with a delay doesn't
    // match and stays whole.
    return compact && label === t('layout.realtime') ? 'RT' : label;
  }
  const status = shortStatus();
  const tone = intentTones[intent];

  const content = (
    <>
      <span className="ms-1 flex">
        <StatusDot tone={tone} live={intent === 'online'} />
      </span>
      <span className={classNames('truncate', provider ? 'figure' : 'lang-text')}>{name}</span>
      {!isSame(status, name) && (
        <>
          <span className="-mx-1 text-dim">·</span>
          <span
            className={classNames(
              'shrink-4 truncate',
              isSession ? 'figure' : 'lang-text',
              toneText[tone],
            )}
          >
            {status}
          </span>
        </>
      )}
    </>
  );
  const row = 'flex items-center gap-2';

  // The tooltip holds the full label and detail, which the row may shorten or omit.
  return (
    <div
      title={`${title}: ${label}${detail && ` - ${detail}`}`}
      className={classNames(
        'min-w-0',
        compact ? 'flex-1 basis-0' : 'w-max lg:min-w-32 xl:min-w-48',
      )}
    >
      <dt className="lang-text truncate text-left text-xs tracking-wide text-muted uppercase">
        {title}
      </dt>
      <dd
        className={classNames(
          row,
          'font-medium whitespace-nowrap tabular-nums',
          compact && 'text-sm',
        )}
      >
        {path ? (
          <Link
            to={path}
            className={classNames(row, 'min-w-0 border-b border-current/50 hover:border-current')}
          >
            {content}
          </Link>
        ) : (
          content
        )}
      </dd>
    </div>
  );
}
