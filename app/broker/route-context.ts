import type { IbConnectionState } from '../ib-connection';
import type { BrokerPush } from './push';
import type { BrokerRouter } from './router';

export interface BrokerRouteContext {
  router: BrokerRouter;
  push: BrokerPush;
  /** Learns of reads that Interactive Brokers failed. */
  ib: Pick<IbConnectionState, 'setError' | 'detectError'>;
  now: () => number;
}
