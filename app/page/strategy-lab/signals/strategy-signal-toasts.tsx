import { useI18n } from '../../foundation/i18n';
import { answerSignal, usePendingSignals } from '../../foundation/live';
import { Badge } from '../../foundation/ui';
import type { OrderPrefill } from '../../trading';
import { useNow } from '../common/use-now';
import { buildOrderPrefill } from './signal-prefill';
import { StrategySignalToast } from './strategy-signal-toast';

const MAX_CARDS = 4;

/**
 * Toasts for the pending signals of Python strategies. Approving one only prefills the order
 * ticket.
 */
export function StrategySignalToasts({
  onApprove,
}: {
  onApprove: (prefill: OrderPrefill) => void;
}) {
  const { t } = useI18n();
  const signals = usePendingSignals();
  const now = useNow(1000);
  const visible = signals.filter(({ expiresAt }) => !expiresAt || Date.parse(expiresAt) > now);
  if (visible.length === 0) return null;
  return (
    <section
      aria-label={t('strategySignals.title')}
      aria-live="polite"
      className="flex max-h-[45dvh] shrink-0 flex-col gap-2 overflow-y-auto p-2 *:shrink-0"
    >
      {visible.slice(0, MAX_CARDS).map((signal, index) => (
        <StrategySignalToast
          key={signal.id}
          signal={signal}
          isFirst={index === 0}
          pendingCount={visible.length}
          now={now}
          onApprove={() => {
            onApprove(buildOrderPrefill(signal));
            answerSignal(signal.id, 'approved');
          }}
          onDismiss={() => answerSignal(signal.id, 'dismissed')}
        />
      ))}
      {visible.length > MAX_CARDS && (
        <Badge className="self-start bg-float!">
          {t('strategySignals.more', { count: visible.length - MAX_CARDS })}
        </Badge>
      )}
    </section>
  );
}
