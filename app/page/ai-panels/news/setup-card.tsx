/*
 * Renders the card that takes the user from a list of X handles to a signed-in session. The
 * handles live as plain text in one draft, which each render parses into handles and invalid
 * entries; the chips, the warnings and both the save and connect buttons work from that result.
 * The setup status passed in supplies the saved text, the badge, the last error and the loaded
 * totals, while saving, connecting and refreshing are left to the callbacks. A change of the saved
 * accounts flows back into the draft unless the user has unsaved typing in the open editor.
 */
import { Check, Pencil, Settings } from 'lucide-react';
import { useId, useState, type ReactNode } from 'react';
import { clamp } from '../../../shared/clamp';
import type { RealtimeNewsSetupStatus } from '../../../shared/realtime-news';
import { REALTIME_NEWS_DEFAULT_X_HANDLES } from '../../../shared/settings';
import { parseRealtimeNewsXHandles } from '../../../shared/x-handles';
import { useI18n } from '../../foundation/i18n';
import { Badge, Button, classNames, Notice } from '../../foundation/ui';
import { NewsFailure } from './news-failure';

/**
 * Keyed by the `state` of the setup status, so a new state needs an entry here, or reading its
 * tone and label would fail.
 */
const newsSetupStates = {
  not_started: { label: 'realtimeNews.setup.state.notStarted', tone: 'warn' },
  needs_login: { label: 'realtimeNews.setup.state.needsLogin', tone: 'warn' },
  connected: { label: 'realtimeNews.setup.state.connected', tone: 'gain' },
  error: { label: 'realtimeNews.setup.state.error', tone: 'loss' },
} as const;

/**
 * One entry of the numbered list.
 */
interface SetupStepProps {
  step: number;
  /**
   * Replaces the number with a check mark. It doesn't lock or hide the step's content.
   */
  done: boolean;
  title: string;
  /**
   * Shown beside the title, such as the badge for recommended accounts.
   */
  note?: ReactNode;
  children: ReactNode;
}

/**
 * The round marker is hidden from assistive technology, so the check mark alone doesn't announce
 * that a step is done.
 */
function SetupStep({ step, done, title, note, children }: SetupStepProps) {
  return (
    <li className="flex gap-3">
      <span
        aria-hidden
        className={classNames(
          'grid size-5 shrink-0 place-items-center rounded-full text-xs font-semibold',
          done ? 'bg-accent/15 text-accent' : 'bg-track text-soft',
        )}
      >
        {done ? <Check size={12} /> : step}
      </span>
      <div className="flex min-w-0 flex-1 flex-col items-start gap-2">
        <div className="flex items-center gap-2">
          <h4 className="font-medium">{title}</h4>
          {note}
        </div>
        {children}
      </div>
    </li>
  );
}

/** The editor's text, which resets when the saved accounts change, unless the user is typing. */
function useHandlesText(savedText: string, isEditing: boolean) {
  // The draft keeps the saved text it started from, so that a later render can tell a change of
  // the saved accounts from the user's own typing.
  const [draft, setDraft] = useState({ savedText, text: savedText });
  const setText = (text: string) => setDraft({ savedText, text });
  // Setting state during the render makes React render again with the new draft before anything is
  // painted. Since `setText` also records the new saved text, the condition is false on the next
  // pass and the loop ends.
  if (draft.savedText !== savedText) {
    // Typing survives only while the editor is open and the text differs from the old saved text.
    // With "a" saved and "a, b" typed, a change to "c" keeps "a, b"; had the text still been "a",
    // it would become "c".
    setText(isEditing && draft.text !== draft.savedText ? draft.text : savedText);
  }
  // On a pass that found a change this is still the old text, but React discards that pass.
  return [draft.text, setText] as const;
}

interface RealtimeNewsSetupCardProps {
  /**
   * Null is treated as not started, with the recommended accounts.
   */
  setup: RealtimeNewsSetupStatus | null;
  /**
   * Blocks saving, the recommended accounts and the refresh, and puts the waiting label on the
   * connect button. Typing and cancelling stay possible.
   */
  busy?: boolean;
  /** Without the account editor. */
  compact?: boolean;
  /**
   * Ranks below a problem with the typed handles and above the last error of the setup status.
   */
  error?: ReactNode;
  /** Handles come without the "@". */
  onSaveHandles?: (handles: string[]) => void;
  /**
   * Receives the handles of the current draft, even if they were never saved.
   */
  onConnect: (handles: string[]) => void;
  /**
   * Without it, the button that tests the feed is left out.
   */
  onRefresh?: () => void;
  onOpenSettings?: () => void;
}

/** Walks the user through choosing accounts on X and signing in there. */
export function RealtimeNewsSetupCard({
  setup,
  busy = false,
  compact = false,
  error,
  onSaveHandles,
  onConnect,
  onRefresh,
  onOpenSettings,
}: RealtimeNewsSetupCardProps) {
  const { t } = useI18n();
  const hintId = useId();
  // An empty list from the setup status is kept; only a missing one falls back to the shared
  // defaults.
  const recommended = setup?.defaultHandles ?? REALTIME_NEWS_DEFAULT_X_HANDLES;
  // An empty list of saved handles counts as none, so the recommended accounts fill the text. One
  // handle per line.
  const savedText = (setup?.handles.length ? setup.handles : recommended).join('\n');
  const [isEditing, setEditing] = useState(false);
  const [text, setText] = useHandlesText(savedText, isEditing);

  // Parsed from the draft whether or not the editor is open, so the chips and the connect button
  // follow an edit before the saved accounts catch up.
  const { handles, invalid } = parseRealtimeNewsXHandles(text);
  const problem =
    invalid.length > 0
      ? t('realtimeNews.setup.invalidHandles', { handles: invalid.join(', ') })
      : handles.length === 0 && t('realtimeNews.setup.emptyHandles');
  // The card itself asks for the sign-in, so that isn't shown as an error.
  const lastError = setup?.lastErrorCode && setup.state !== 'needs_login' && (
    <NewsFailure code={setup.lastErrorCode} reason={setup.lastError} />
  );
  // One message at a time: bad input first, because it also disables the buttons, then the
  // caller's error, then the stored one.
  const message = problem || error || lastError;
  const state = newsSetupStates[setup?.state ?? 'not_started'];
  const isConnected = setup?.state === 'connected';
  // The end of a translation key. While busy, the waiting label replaces it.
  const connectLabel = isConnected ? 'reconnectX' : 'connectInChrome';

  // An element that mounts only when the first step renders it, so the focus moves to the text
  // area each time the editor opens. The area grows with the text between 3 and 6 rows: one line
  // gives 3, five give 5, ten give 6.
  const editor = (
    <>
      <textarea
        autoFocus
        dir="ltr"
        spellCheck={false}
        aria-label={t('realtimeNews.setup.accounts')}
        aria-describedby={hintId}
        aria-invalid={Boolean(problem)}
        rows={clamp(text.split('\n').length, 3, 6)}
        placeholder={recommended.join('\n')}
        value={text}
        onChange={(event) => setText(event.target.value)}
        className="w-full resize-none rounded-sm border border-line-strong bg-page px-2.5 py-1.5 font-mono text-sm placeholder:text-muted focus:border-info focus:outline-none aria-invalid:border-loss"
      />
      <p id={hintId} className="text-sm text-muted">
        {t('realtimeNews.setup.handleHint')}
      </p>
      <div className="flex flex-wrap gap-2">
        <Button
          size="small"
          disabled={busy || Boolean(problem)}
          onClick={() => {
            // The button is disabled while there is a problem, so this list is neither empty nor
            // missing entries that failed to parse.
            onSaveHandles?.(handles);
            // The draft keeps the new text, so the chips show it at once instead of falling back
            // to the old accounts.
            setEditing(false);
          }}
        >
          {t('realtimeNews.setup.saveAccounts')}
        </Button>
        <Button size="small" disabled={busy} onClick={() => setText(recommended.join('\n'))}>
          {t('realtimeNews.setup.useRecommended')}
        </Button>
        <Button
          size="small"
          tone="quiet"
          onClick={() => {
            // Closing the editor alone would leave the abandoned text in the draft, and the chips
            // and the connect button would still use it.
            setText(savedText);
            setEditing(false);
          }}
        >
          {t('realtimeNews.setup.cancel')}
        </Button>
      </div>
    </>
  );
  // If the text yields no handles, the recommended ones are displayed instead, but the connect
  // button stays disabled.
  const chips = (
    <div className="flex flex-wrap items-center gap-1.5">
      {(handles.length > 0 ? handles : recommended).map((handle) => (
        <Badge key={handle}>
          <span className="figure">@{handle}</span>
        </Badge>
      ))}
      {!compact && (
        <Button
          size="small"
          tone="quiet"
          icon={<Pencil size={12} />}
          onClick={() => setEditing(true)}
        >
          {t('realtimeNews.setup.edit')}
        </Button>
      )}
    </div>
  );

  // The first step counts as done as soon as the text has no problem, so the recommended accounts
  // suffice without saving. The totals at the end need both a connected session and a latest item.
  return (
    <div
      className={classNames(
        'flex flex-col rounded-md border border-line bg-raised/50',
        compact ? 'gap-3 p-3' : 'gap-4 p-4',
      )}
    >
      <div className="flex items-start gap-3">
        <span
          aria-hidden
          className="grid size-8 shrink-0 place-items-center rounded-sm bg-track text-lg"
        >
          𝕏
        </span>
        <div className="min-w-0 flex-1">
          <div className="flex flex-wrap items-center gap-x-2">
            <h3 className="font-semibold">{t('realtimeNews.setup.title')}</h3>
            <Badge tone={state.tone}>{t(state.label)}</Badge>
          </div>
          <p className="mt-1 w-fit text-sm text-muted">{t('realtimeNews.setup.body')}</p>
        </div>
        {onOpenSettings && (
          <Button size="small" tone="quiet" icon={<Settings size={13} />} onClick={onOpenSettings}>
            {t('realtimeNews.setup.settings')}
          </Button>
        )}
      </div>
      <ol className="flex flex-col gap-4">
        <SetupStep
          step={1}
          done={!problem}
          title={t('realtimeNews.setup.accounts')}
          note={
            !setup?.handles.length &&
            !isEditing && <Badge tone="info">{t('realtimeNews.setup.recommended')}</Badge>
          }
        >
          {isEditing ? editor : chips}
        </SetupStep>
        <SetupStep step={2} done={isConnected} title={t('realtimeNews.setup.connectSession')}>
          <div className="flex flex-wrap gap-2">
            <Button
              tone="primary"
              busy={busy}
              disabled={Boolean(problem)}
              onClick={() => onConnect(handles)}
            >
              {t(`realtimeNews.setup.${busy ? 'waitingChrome' : connectLabel}`)}
            </Button>
            {onRefresh && (
              <Button disabled={busy} onClick={onRefresh}>
                {t('realtimeNews.setup.testFeed')}
              </Button>
            )}
          </div>
          <p className="text-sm text-muted">{t('realtimeNews.setup.privacy')}</p>
        </SetupStep>
      </ol>
      <Notice>{message}</Notice>
      {isConnected && setup.latestXItemAt && (
        <p className="flex items-center gap-2 text-sm text-gain">
          <Check size={14} aria-hidden />
          <span>
            {t('realtimeNews.setup.loaded', {
              headlines: setup.xFeedTotal,
              sources: setup.xSourceCount,
              sourceLabel: t(
                `realtimeNews.setup.${setup.xSourceCount === 1 ? 'source' : 'sources'}`,
              ),
            })}
          </span>
        </p>
      )}
    </div>
  );
}
