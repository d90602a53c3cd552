import { useI18n } from '../i18n';
import { Button } from '../ui';
import { acknowledgeCopilotAlert, setCopilotAlertAgain, type CopilotAlert } from './alert-store';

/** For an alert that has fired or expired. */
export function PastAlertButtons({ alert: { id, status } }: { alert: CopilotAlert }) {
  const { t } = useI18n();
  return (
    <>
      {status === 'expired' && (
        <Button size="small" onClick={() => setCopilotAlertAgain(id)}>
          {t('copilot.alert.setAgain')}
        </Button>
      )}
      <Button size="small" onClick={() => acknowledgeCopilotAlert(id)}>
        {t('copilot.alert.acknowledge')}
      </Button>
    </>
  );
}
