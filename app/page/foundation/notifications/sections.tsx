import type { ReactNode } from 'react';
import { Link } from 'react-router';
import type { StrategySignal } from '../../../shared/python-strategy-signals';
import type { StrategyProblem } from '../../../shared/strategy-evaluations';
import {
  AlertProblemText,
  formatAlertEnd,
  formatFiringTime,
  PastAlertButtons,
  type CopilotAlert,
} from '../copilot';
import { absentFigure, formatFixed, isFigure } from '../format';
import { translateStarter, useI18n, WrittenText } from '../i18n';
import { intentTones, type StatusSummary } from '../readouts';
import { Badge, classNames, StatusDot, toneText } from '../ui';
import type { BellEntry } from './bell-entries';
import type { InAppMessage } from './in-app-messages';
import { MessageRow } from './message-row';

const MAX_SIGNALS = 6;

function Section({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section className="mt-3 first:mt-0">
      <h3 className="px-2 pb-1 text-xs font-medium text-muted">{title}</h3>
      <ul className="space-y-1">{children}</ul>
    </section>
  );
}

const entryClasses = 'block rounded-sm px-2 py-1.5';
const linkClasses = `${entryClasses} transition-colors hover:bg-white/6 focus-visible:-outline-offset-2`;

export function AttentionSection({ entries }: { entries: readonly BellEntry[] }) {
  const { t } = useI18n();
  if (entries.length === 0) return null;
  return (
    <Section title={t('layout.needsAttention')}>
      {entries.map(({ id, title, text, path }) => (
        <li key={id}>
          <Link to={path} className={linkClasses}>
            <span className="line-clamp-3 font-medium">
              <WrittenText>{title}</WrittenText>
            </span>
            <span className="line-clamp-4 text-sm text-soft">
              <WrittenText>{text}</WrittenText>
            </span>
          </Link>
        </li>
      ))}
    </Section>
  );
}

interface MessageSectionProps {
  messages: InAppMessage[];
  onClose: (message: InAppMessage) => void;
  onOpenCta: (message: InAppMessage) => void;
}

export function MessageSection({ messages, onClose, onOpenCta }: MessageSectionProps) {
  const { t } = useI18n();
  if (messages.length === 0) return null;
  return (
    <Section title={t('layout.nimbrelMessages')}>
      {messages.map((message) => (
        <li key={message.id}>
          <MessageRow
            message={message}
            onClose={() => onClose(message)}
            onOpenCta={() => onOpenCta(message)}
          />
        </li>
      ))}
    </Section>
  );
}

export function InfrastructureSection({ summaries }: { summaries: StatusSummary[] }) {
  const { t } = useI18n();
  if (summaries.length === 0) return null;
  return (
    <Section title={t('layout.infrastructure')}>
      {summaries.map(({ kind, label, detail, intent, path = '/trading-monitor' }) => (
        <li key={kind}>
          <Link to={path} className={linkClasses}>
            <span className="flex items-center gap-3">
              <span className="ms-1 flex">
                <StatusDot tone={intentTones[intent]} />
              </span>
              <span className="font-medium">{t(`layout.${kind}`)}</span>
              <span className={classNames('ms-auto', toneText[intentTones[intent]])}>{label}</span>
            </span>
            <span className="mt-0.5 ms-5.5 line-clamp-2 text-sm text-soft">{detail}</span>
          </Link>
        </li>
      ))}
    </Section>
  );
}

function SignalEntry({ signal }: { signal: StrategySignal }) {
  const { t } = useI18n();
  const { symbol, side, kind, strategyName, quantity, price } = signal;
  return (
    <>
      <span className="flex gap-2">
        <span className="figure font-semibold">{symbol}</span>
        {side && (
          <span className={side === 'buy' ? 'text-gain' : 'text-loss'}>
            {t(`tradingOrders.side.${side}`)}
          </span>
        )}
        <span className="ms-auto text-soft">
          {t(kind === 'entry' ? 'strategySignals.entry' : 'strategySignals.exit')}
        </span>
      </span>
      <span className="block truncate text-sm text-soft">
        {strategyName && (
          <>
            <WrittenText>{translateStarter(t, strategyName)}</WrittenText>
            {' · '}
          </>
        )}
        <span className="figure">
          {quantity ?? absentFigure} @ {isFigure(price) ? formatFixed(price) : absentFigure}
        </span>
      </span>
    </>
  );
}

export function SignalSection({ signals }: { signals: StrategySignal[] }) {
  const { t } = useI18n();
  if (signals.length === 0) return null;
  const hidden = signals.length - MAX_SIGNALS;
  return (
    <Section title={t('strategySignals.title')}>
      {signals.slice(0, MAX_SIGNALS).map((signal) => (
        <li key={signal.id}>
          <Link to="/watchlist" className={linkClasses}>
            <SignalEntry signal={signal} />
          </Link>
        </li>
      ))}
      {hidden > 0 && (
        <li className="px-2 text-sm text-muted">{t('strategySignals.more', { count: hidden })}</li>
      )}
    </Section>
  );
}

interface AlertEntryProps {
  alert: CopilotAlert;
  /** Why it can't be evaluated. */
  problem: StrategyProblem | undefined;
}

function AlertEntry({ alert, problem }: AlertEntryProps) {
  const { t, language } = useI18n();
  const { symbol, status, title, firedSummary, triggerSummary } = alert;
  const isActive = status === 'active';
  const isFired = status === 'fired';
  const state = isActive
    ? t('copilot.alert.until', { end: formatAlertEnd(alert, language) })
    : t('copilot.alert.endedUnfired');
  const firedAt = formatFiringTime(alert, language) ?? t('copilot.alert.now');
  return (
    <li className={entryClasses}>
      <div className="flex items-center gap-3">
        <p className="min-w-0 flex-1 truncate font-medium">
          <WrittenText>{title}</WrittenText>
        </p>
        {isActive ? (
          <Badge tone={problem?.kind === 'failed' ? 'loss' : 'neutral'}>
            {t(`copilot.alert.${problem?.kind ?? 'watching'}`)}
          </Badge>
        ) : (
          <PastAlertButtons alert={alert} />
        )}
      </div>
      <p className={classNames('text-sm', isFired ? 'text-caution' : 'text-muted')}>
        {isFired ? t('copilot.alert.firedAt', { symbol, time: firedAt }) : `${symbol} · ${state}`}
      </p>
      {isActive && problem && <AlertProblemText problem={problem} />}
      <p className="line-clamp-2 text-sm text-soft">
        <WrittenText>{firedSummary || triggerSummary}</WrittenText>
      </p>
    </li>
  );
}

interface AlertSectionProps {
  alerts: CopilotAlert[];
  problems: Readonly<Record<string, StrategyProblem>>;
}

export function AlertSection({ alerts, problems }: AlertSectionProps) {
  const { t } = useI18n();
  if (alerts.length === 0) return null;
  return (
    <Section title={t('copilot.alert.sectionTitle')}>
      {alerts.map((alert) => (
        <AlertEntry key={alert.id} alert={alert} problem={problems[alert.id]} />
      ))}
    </Section>
  );
}
