import type { IbConnectionState } from '../ib-connection';
import type { BrokerPush } from './push';
import type { BrokerRouter } from './router';

export interface BrokerRouteContext {
  router: BrokerRouter;
  push: BrokerPush;
  /** Records failed IB reads in the connection state. */
  ib: Pick<IbConnectionState, 'setError' | 'detectError'>;
  now: () => number;
}
