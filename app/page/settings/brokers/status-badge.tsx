/*
 * Maps a broker's health to a translated badge, with the error text, if there is one, as its
 * tooltip.
 */
import type { BrokerHealth } from '../../../shared/broker-records';
import { useI18n } from '../../foundation/i18n';
import { Badge } from '../../foundation/ui';

/**
 * The first match wins, so the order sets the priority: missing configuration hides an error, and
 * an error hides the active state.
 */
function brokerStatusBadge(status: BrokerHealth | undefined) {
  if (!status) return { text: 'statusChecking', tone: 'neutral' } as const;
  const { configured, active, operational, error } = status;
  if (!configured) return { text: 'statusNotConfigured', tone: 'closed' } as const;
  // A configured broker that isn't operational but is neither active nor reporting an error falls
  // through to 'statusConfigured'.
  if (!operational && (active || error)) return { text: 'statusError', tone: 'warn' } as const;
  if (active) return { text: 'statusActive', tone: 'accent' } as const;
  return { text: 'statusConfigured', tone: 'info' } as const;
}

export function BrokerStatusBadge({ status }: { status: BrokerHealth | undefined }) {
  const { t } = useI18n();
  const { text, tone } = brokerStatusBadge(status);
  return (
    <span title={status?.error ?? undefined} className="flex">
      <Badge tone={tone}>{t(`settings.connection.${text}`)}</Badge>
    </span>
  );
}
