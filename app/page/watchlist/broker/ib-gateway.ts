import { errorMessage } from '../../../shared/errors';
import type { DesktopBridge } from '../../../shared/desktop-bridge';
import { apiHttp } from '../../foundation/api';
import type { Translate } from '../../foundation/i18n';
import { createLogger } from '../../foundation/logger';
import { restoreLiveData } from '../connection/restore-live-data';
import type { Desk } from '../desk/desk';
import { initialBroker, type BrokerState } from '../desk/states';
import { loadBroker } from './load-broker';

/** After a restart, IB Gateway needs some seconds before it accepts requests. */
const RELOAD_DELAY_MS = 5_000;

const logger = createLogger('WatchList');

/** Recognizes IB connection errors while the broker is still unknown. */
const ibFailure =
  /\b(ib|ibkr|tws)\b|interactive brokers|gateway|api port|connection ?refused|connect call failed|not connected|peer closed|socket/i;

const findBridge = () => (window as Partial<DesktopBridge>).nimbrelIBGateway;

/** Whether restarting IB Gateway may help. Only the desktop app can restart it. */
export function canRestartIbGateway({ account, trades, connectionError }: BrokerState): boolean {
  if (!connectionError || !findBridge()) return false;
  const broker = account?.broker ?? trades?.broker;
  return broker ? broker === 'ib' : ibFailure.test(connectionError.text);
}

export async function restartIbGateway(desk: Desk, t: Translate): Promise<void> {
  const { broker } = desk;
  const setRestart = (change: Partial<BrokerState['gatewayRestart']>) =>
    broker.set({ gatewayRestart: { ...initialBroker.gatewayRestart, ...change } });

  setRestart({ isRunning: true });
  try {
    await findBridge()?.restart();
  } catch (error) {
    setRestart({ error: errorMessage(error, t('watchlist.ibGateway.restartFailed')) });
    return;
  }
  try {
    await apiHttp.post('/api/ib-connection/reconnect', {});
  } catch (error) {
    logger.warn('Failed to reset IB connection runtime after gateway action:', error);
  }
  setRestart({ message: t('watchlist.ibGateway.successRestart') });
  broker.set({
    accountFailures: initialBroker.accountFailures,
    accountError: null,
    tradesError: null,
  });
  restoreLiveData(desk, 'ib-gateway-action');
  setTimeout(() => {
    void loadBroker(desk, { silent: true, forceRefresh: true });
  }, RELOAD_DELAY_MS);
}
