import { Bell, BellRing, Check } from 'lucide-react';
import type { CopilotAlertDraft } from '../../../../shared/copilot-messages';
import { etTimeOf } from '../../../../shared/market-time';
import { priceDecimals } from '../../../../shared/price-decimals';
import { AlertProblemText, useAlertProblems, type CopilotAlert } from '../../../foundation/copilot';
import { formatFixed, isFigure } from '../../../foundation/format';
import { useI18n } from '../../../foundation/i18n';
import { Badge, Button } from '../../../foundation/ui';
import {
  armAlertDraft,
  cancelAlertDraft,
  cancelCopilotAlert,
  validateAlertDraft,
} from '../state/alert-drafts';
import { useCopilot, useIsPending } from '../state/copilot';
import { Card, Chips, Findings, LabelledBox } from './card';

const describeScope = ({ symbol, timeframe }: CopilotAlertDraft, state: string) => (
  <bdi dir="ltr">
    {`${symbol || '-'} · ${timeframe || '1 min'} · `}
    <span className="lang-text">{state}</span>
  </bdi>
);

const listTexts = (alert: CopilotAlertDraft) => [
  alert.title,
  alert.triggerSummary,
  ...alert.requiredConditions,
  ...alert.idealConditions,
];

export function AlertDraftCard({ draft }: { draft: CopilotAlertDraft }) {
  const { t } = useI18n();
  const copilot = useCopilot();
  const isPending = useIsPending(draft);
  const problems = validateAlertDraft(draft, t);
  const isReady = problems.length === 0;
  const { requiredConditions, idealConditions, warnings } = draft;
  return (
    <Card
      title={draft.title || t('copilot.alert.defaultTitle')}
      icon={<Bell size={15} className="text-warn" />}
      subtitle={describeScope(draft, t('copilot.alert.oneShot'))}
      badge={
        <Badge tone={isReady ? 'gain' : 'warn'}>
          {t(isReady ? 'copilot.alert.ready' : 'copilot.alert.needsReview')}
        </Badge>
      }
      texts={[...listTexts(draft), ...warnings]}
      actions={
        isPending && (
          <>
            <Button onClick={() => cancelAlertDraft(copilot, draft)}>
              {t('copilot.alert.cancel')}
            </Button>
            <Button
              tone="primary"
              disabled={!isReady}
              onClick={() => armAlertDraft(copilot, draft)}
            >
              {t('copilot.alert.arm')}
            </Button>
          </>
        )
      }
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
      <Findings problems={problems} warnings={warnings} />
    </Card>
  );
}

/** An armed alert, active or fired. */
export function CopilotAlertCard({ alert }: { alert: CopilotAlert }) {
  const { t } = useI18n();
  const copilot = useCopilot();
  const { id, status, firedAt, firedPrice, firedSummary } = alert;
  const isFired = status === 'fired';
  const problem = useAlertProblems()[id];
  const hasFailed = !isFired && problem?.kind === 'failed';
  const state = isFired
    ? t('copilot.alert.triggered', { time: etTimeOf(firedAt) ?? t('copilot.alert.now') })
    : t('copilot.alert.active');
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
      subtitle={describeScope(alert, state)}
      badge={
        <Badge tone={isFired ? 'gain' : hasFailed ? 'loss' : 'warn'}>
          {t(`copilot.alert.${isFired ? 'fired' : (problem?.kind ?? 'watching')}`)}
        </Badge>
      }
      texts={[...listTexts(alert), firedSummary]}
      borderColor={isFired ? 'border-gain/30' : hasFailed ? 'border-loss/30' : 'border-warn/30'}
      actions={
        status === 'active' && (
          <Button size="small" onClick={() => cancelCopilotAlert(copilot, id)}>
            {t('copilot.alert.cancel')}
          </Button>
        )
      }
    >
      <p className="text-soft">{firedSummary || alert.triggerSummary}</p>
      {!isFired && problem && <AlertProblemText problem={problem} />}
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
