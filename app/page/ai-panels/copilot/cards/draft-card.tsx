import type { ReactNode } from 'react';
import { useI18n } from '../../../foundation/i18n';
import { Badge, Button, type Tone } from '../../../foundation/ui';
import { cancelDraft } from '../state/conversation';
import { useChat, useCopilot, useIsPending } from '../state/copilot';
import { Card, Findings, type CardProps } from './card';

interface DraftCardProps extends Omit<CardProps, 'badge' | 'actions'> {
  draft: object;
  /** Whose words it uses: Hebrew adjectives have a gender. */
  kind: 'alert' | 'import';
  /** In place of whether it is ready. */
  badge?: ReactNode;
  readyTone?: Tone;
  /** They prevent a confirmation. */
  problems?: string[];
  warnings?: string[];
  confirmLabel: string;
  /** While it is carried out. */
  busyLabel?: string;
  onConfirm: () => unknown;
  /** What the chat says after a cancellation. */
  cancelledText: string;
}

/** A proposal, with its buttons until the user has decided. */
export function DraftCard({
  draft,
  kind,
  readyTone = 'gain',
  problems = [],
  warnings = [],
  confirmLabel,
  busyLabel = confirmLabel,
  onConfirm,
  cancelledText,
  children,
  ...card
}: DraftCardProps) {
  const { t } = useI18n();
  const copilot = useCopilot();
  const isPending = useIsPending(draft);
  const isBusy = useChat((state) => state.confirmingDrafts.includes(draft));
  const isReady = problems.length === 0;
  return (
    <Card
      badge={
        <Badge tone={isReady ? readyTone : 'warn'}>
          {t(`copilot.${kind}.${isReady ? 'ready' : 'needsReview'}`)}
        </Badge>
      }
      {...card}
      actions={
        isPending && (
          <>
            <Button disabled={isBusy} onClick={() => cancelDraft(copilot, draft, cancelledText)}>
              {t(`copilot.${kind}.cancel`)}
            </Button>
            <Button
              tone="primary"
              disabled={!isReady}
              busy={isBusy}
              onClick={() => void onConfirm()}
            >
              {isBusy ? busyLabel : confirmLabel}
            </Button>
          </>
        )
      }
    >
      {children}
      <Findings problems={problems} warnings={warnings} />
    </Card>
  );
}
