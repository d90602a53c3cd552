import { Bell, BellRing, Check } from 'lucide-react';
import type { CopilotAlertDraft } from '../../../../shared/copilot-messages';
import { priceDecimals } from '../../../../shared/price-decimals';
import {
  AlertProblemText,
  formatAlertEnd,
  formatFiringTime,
  PastAlertButtons,
  useAlertProblems,
  type CopilotAlert,
} from '../../../foundation/copilot';
import { formatBarSize, formatFixed, isFigure } from '../../../foundation/format';
import { useI18n, type Language } from '../../../foundation/i18n';
import { Badge, Button } from '../../../foundation/ui';
import { armAlertDraft, cancelCopilotAlert, validateAlertDraft } from '../state/alert-drafts';
import { useCopilot } from '../state/copilot';
import { Card, Chips, LabelledBox } from './card';
import { DraftCard } from './draft-card';

const describeScope = (
  { symbol, timeframe }: CopilotAlertDraft,
  language: Language,
  ...states: string[]
) => (
  <bdi dir="ltr">
    {`${symbol || '-'} · ${formatBarSize(timeframe || '1 min', language)} · `}
    <span className="lang-text">{states.join(', ')}</span>
  </bdi>
);

const listTexts = (alert: CopilotAlertDraft) => [
  alert.title,
  alert.triggerSummary,
  ...alert.requiredConditions,
  ...alert.idealConditions,
];

export function AlertDraftCard({ draft }: { draft: CopilotAlertDraft }) {
  const { t, language } = useI18n();
  const copilot = useCopilot();
  const { requiredConditions, idealConditions, warnings } = draft;
  return (
    <DraftCard
      draft={draft}
      kind="alert"
      title={draft.title || t('copilot.alert.defaultTitle')}
      icon={<Bell size={15} className="text-warn" />}
      subtitle={describeScope(
        draft,
        language,
        t('copilot.alert.oneShot'),
        t('copilot.alert.until', { end: formatAlertEnd(draft, language) }),
      )}
      texts={[...listTexts(draft), ...warnings]}
      problems={validateAlertDraft(draft, t)}
      warnings={warnings}
      confirmLabel={t('copilot.alert.arm')}
      onConfirm={() => armAlertDraft(copilot, draft)}
      cancelledText={t('copilot.alert.draftCancelled')}
    >
      <LabelledBox label={t('copilot.alert.trigger')}>{draft.triggerSummary || '-'}</LabelledBox>
      {requiredConditions.length > 0 && (
        <LabelledBox label={t('copilot.alert.required')}>
          {requiredConditions.map((condition, index) => (
            <p key={index} className="flex gap-1.5">
              <Check size={13} className="mt-1 shrink-0 text-gain" />
              {condition}
            </p>
          ))}
        </LabelledBox>
      )}
      {idealConditions.length > 0 && (
        <LabelledBox label={t('copilot.alert.ideal')}>
          <Chips texts={idealConditions} />
        </LabelledBox>
      )}
    </DraftCard>
  );
}

const borderColors = { warn: 'border-warn/30', loss: 'border-loss/30', gain: 'border-gain/30' };

/** An alert that was armed: active, fired or expired. */
export function CopilotAlertCard({ alert }: { alert: CopilotAlert }) {
  const { t, language } = useI18n();
  const copilot = useCopilot();
  const { id, status, firedPrice, firedSummary } = alert;
  const isActive = status === 'active';
  const isFired = status === 'fired';
  const found = useAlertProblems()[id];
  const problem = isActive ? found : undefined;
  const tone = isFired ? 'gain' : problem?.kind === 'failed' ? 'loss' : 'warn';
  const state = isFired
    ? t('copilot.alert.triggered', {
        time: formatFiringTime(alert, language) ?? t('copilot.alert.now'),
      })
    : isActive
      ? t('copilot.alert.until', { end: formatAlertEnd(alert, language) })
      : t('copilot.alert.endedUnfired');
  return (
    <Card
      title={alert.title}
      icon={
        isFired ? (
          <BellRing size={15} className="text-gain" />
        ) : (
          <Bell size={15} className="text-warn" />
        )
      }
      subtitle={describeScope(alert, language, state)}
      badge={
        <Badge tone={tone}>
          {t(
            `copilot.alert.${isActive ? (problem?.kind ?? 'watching') : isFired ? 'fired' : 'expired'}`,
          )}
        </Badge>
      }
      texts={[...listTexts(alert), firedSummary]}
      borderColor={borderColors[tone]}
      actions={
        isActive ? (
          <Button size="small" onClick={() => cancelCopilotAlert(copilot, id)}>
            {t('copilot.alert.cancel')}
          </Button>
        ) : (
          <PastAlertButtons alert={alert} />
        )
      }
    >
      <p className="text-soft">{firedSummary || alert.triggerSummary}</p>
      {problem && <AlertProblemText problem={problem} />}
      {isFigure(firedPrice) && (
        <p className="text-sm text-gain">
          {t('copilot.alert.matchedNear', {
            price: formatFixed(firedPrice, priceDecimals(firedPrice)),
          })}
        </p>
      )}
    </Card>
  );
}
