import { Bell, BellRing, Check } from 'lucide-react';
import type { CopilotAlertDraft } from '../../../../shared/copilot-messages';
import { etTimeOf } from '../../../../shared/market-time';
import { priceDecimals } from '../../../../shared/price-decimals';
import {
  alertProblemLabels,
  useAlertProblems,
  type CopilotAlert,
} from '../../../foundation/copilot';
import { formatFixed, isFigure } from '../../../foundation/format';
import { Badge, Button } from '../../../foundation/ui';
import {
  armAlertDraft,
  cancelAlertDraft,
  cancelCopilotAlert,
  validateAlertDraft,
} from '../state/alert-drafts';
import { useChat, useCopilot } from '../state/copilot';
import { Card, Chips, Findings, LabelledBox } from './card';

const describeScope = ({ symbol, timeframe }: CopilotAlertDraft, state: string) => (
  <bdi dir="ltr">{`${symbol || '-'} · ${timeframe || '1 min'} · ${state}`}</bdi>
);

const listTexts = (alert: CopilotAlertDraft) => [
  alert.title,
  alert.triggerSummary,
  ...alert.requiredConditions,
  ...alert.idealConditions,
];

export function AlertDraftCard({ draft }: { draft: CopilotAlertDraft }) {
  const copilot = useCopilot();
  const isPending = useChat((state) => state.pendingAlertDraft === draft);
  const problems = validateAlertDraft(draft);
  const isReady = problems.length === 0;
  const { requiredConditions, idealConditions, warnings } = draft;
  return (
    <Card
      title={draft.title || 'Copilot Alert'}
      icon={<Bell size={15} className="text-warn" />}
      subtitle={describeScope(draft, 'one-shot')}
      badge={<Badge tone={isReady ? 'gain' : 'warn'}>{isReady ? 'Ready' : 'Needs review'}</Badge>}
      texts={[...listTexts(draft), ...warnings]}
      actions={
        isPending && (
          <>
            <Button onClick={() => cancelAlertDraft(copilot)}>Cancel</Button>
            <Button tone="primary" disabled={!isReady} onClick={() => armAlertDraft(copilot)}>
              Arm alert
            </Button>
          </>
        )
      }
    >
      <LabelledBox label="Trigger">{draft.triggerSummary || '-'}</LabelledBox>
      {requiredConditions.length > 0 && (
        <LabelledBox label="Required">
          {requiredConditions.map((condition, index) => (
            <p key={index} className="flex gap-1.5">
              <Check size={13} className="mt-1 shrink-0 text-gain" />
              {condition}
            </p>
          ))}
        </LabelledBox>
      )}
      {idealConditions.length > 0 && (
        <LabelledBox label="Ideal, not blocking">
          <Chips texts={idealConditions} />
        </LabelledBox>
      )}
      <Findings problems={problems} warnings={warnings} />
    </Card>
  );
}

/** An armed alert, active or fired. */
export function CopilotAlertCard({ alert }: { alert: CopilotAlert }) {
  const copilot = useCopilot();
  const { id, status, firedAt, firedPrice, firedSummary } = alert;
  const isFired = status === 'fired';
  const problem = useAlertProblems()[id];
  const hasFailed = !isFired && problem?.kind === 'failed';
  const state = isFired ? `triggered ${etTimeOf(firedAt) ?? 'now'} ET` : 'active';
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
          {isFired ? 'Fired' : problem ? alertProblemLabels[problem.kind] : 'Watching'}
        </Badge>
      }
      texts={[...listTexts(alert), firedSummary]}
      borderColor={isFired ? 'border-gain/30' : hasFailed ? 'border-loss/30' : 'border-warn/30'}
      actions={
        status === 'active' && (
          <Button size="small" onClick={() => cancelCopilotAlert(copilot, id)}>
            Cancel
          </Button>
        )
      }
    >
      <p className="text-soft">{firedSummary || alert.triggerSummary}</p>
      {!isFired && problem && (
        <p dir="auto" className={hasFailed ? 'text-sm text-loss' : 'text-sm text-muted'}>
          {problem.reason}
        </p>
      )}
      {isFigure(firedPrice) && (
        <p className="text-sm text-gain">
          Matched near {formatFixed(firedPrice, priceDecimals(firedPrice))}
        </p>
      )}
    </Card>
  );
}
