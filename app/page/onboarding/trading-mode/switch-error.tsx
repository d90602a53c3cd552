import { useI18n } from '../../foundation/i18n';
import { ResultLine } from '../../foundation/ui';

/** Says that the server didn't switch to the simulation. */
export function SwitchError({ reason }: { reason: string }) {
  const { t } = useI18n();
  return (
    <ResultLine
      isBoxed
      result="failed"
      text={t('onboarding.trading.switchFailed')}
      detail={reason}
    />
  );
}
