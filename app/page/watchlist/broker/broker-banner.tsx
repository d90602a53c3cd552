import { RotateCw } from 'lucide-react';
import { translateCodedText, useI18n, WrittenText } from '../../foundation/i18n';
import { useStore } from '../../foundation/store';
import { Button, StatusDot } from '../../foundation/ui';
import { useDesk } from '../desk/desk';
import { canRestartIbGateway, restartIbGateway } from './ib-gateway';

/**
 * Shows the broker's connection error while it lasts, and offers to restart IB Gateway if that may
 * help.
 */
export function BrokerBanner() {
  const desk = useDesk();
  const { t } = useI18n();
  const error = useStore(desk.broker, ({ connectionError }) => connectionError);
  const canRestart = useStore(desk.broker, canRestartIbGateway);
  const {
    isRunning,
    message,
    error: failure,
  } = useStore(desk.broker, ({ gatewayRestart }) => gatewayRestart);
  // Without a broker nothing has failed. The header, the bell and the ticket ask for one.
  if (!error || error.code === 'BROKER_NOT_SET_UP') return null;
  const reason = translateCodedText(t, error);

  return (
    <div
      role="alert"
      className="flex items-center gap-3 rounded-md border border-loss/30 bg-loss/8 px-4 py-2.5"
    >
      <StatusDot tone="loss" />
      <div className="lang-text min-w-0 flex-1 text-start">
        <p className="font-medium">{t('watchlist.brokerConnectionError')}</p>
        <p>{t('watchlist.brokerConnectionHint')}</p>
        <p title={reason} className="line-clamp-2 text-sm text-soft">
          <WrittenText>{reason}</WrittenText>
        </p>
        {message && <p className="text-sm text-gain">{message}</p>}
        {failure && <p className="text-sm text-warn">{failure}</p>}
      </div>
      {canRestart && (
        <Button
          icon={<RotateCw size={14} />}
          busy={isRunning}
          onClick={() => void restartIbGateway(desk, t)}
        >
          {t(isRunning ? 'watchlist.ibGateway.restarting' : 'watchlist.ibGateway.restart')}
        </Button>
      )}
    </div>
  );
}
