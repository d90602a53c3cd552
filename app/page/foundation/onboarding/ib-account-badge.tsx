import { useI18n } from '../i18n';
import { Badge } from '../ui';

/**
 * Shows whether an IB test reached a paper or a live account, from the reply's `sample`. The port
 * search accepts any port, so it may find a live Gateway when the paper one is stopped.
 */
export function IbAccountBadge({ sample = '' }: { sample?: string | undefined }) {
  const { t } = useI18n();
  if (sample.endsWith('live account')) {
    return <Badge tone="caution">{t('onboarding.connect.ib.liveAccount')}</Badge>;
  }
  if (sample.endsWith('paper account')) {
    return <Badge tone="info">{t('onboarding.connect.ib.paperAccount')}</Badge>;
  }
  return null;
}
