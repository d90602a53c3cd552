import { useI18n } from '../i18n';
import { Badge } from '../ui';

/**
 * Says whether a paper or a live account answered an IB test, from the reply's `sample`. The search
 * takes any port, so a stopped paper Gateway may lead to a live one.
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
