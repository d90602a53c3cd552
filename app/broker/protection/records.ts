import type {
  AccountName,
  BrokerOrder,
  BrokerPosition,
  MissingExit,
  RefusedOrder,
} from '../../shared/broker-records';

/** Of a refused exit, little is known. */
export type ExitTerms = Pick<BrokerOrder, 'orderId' | 'symbol' | 'action' | 'remaining'> &
  Partial<BrokerOrder>;

/** A stop-loss or take-profit that the broker has no more, although shares are to have it. */
export interface LostExit extends Pick<MissingExit, 'role' | 'cause' | 'reason'> {
  /** As the broker listed it last. */
  order: ExitTerms;
  /** The shares that lack it. */
  quantity: number;
  /** When it is reported no more. Times are in milliseconds since 1970. */
  until?: number;
  /**
   * When an act of our own began that may take it away, as long as the outcome is open: the broker may
   * still list it.
   */
  displacedAt?: number;
}

export interface KnownOrder extends BrokerOrder {
  /** How many shares it was there to close when it was first seen. */
  closes?: number;
}

/** An account as it was last read, with the exits that have been sent since. */
export interface ProtectedAccount {
  account: AccountName;
  positions: readonly Pick<BrokerPosition, 'symbol' | 'position' | 'averageCost'>[];
  openOrders: readonly KnownOrder[];
  lost: readonly LostExit[];
}

/** The records of earlier versions, one for each exit. */
export interface EarlierExit {
  account: AccountName;
  order: (RefusedOrder | ExitTerms) & Partial<Pick<MissingExit, 'cause' | 'reason'>>;
  state?: 'working' | 'displaced' | 'missing' | 'settled';
  since?: number;
  terms?: BrokerOrder;
  endsAt?: number | null;
  role?: MissingExit['role'];
  quantity?: number;
  displacedAt?: number;
  lost?: Pick<MissingExit, 'cause' | 'reason'>;
}

/** If the broker still has the exit, the next reading shows that no shares lack it. */
function readEarlier({ order, terms, state, endsAt, lost, ...exit }: EarlierExit): LostExit {
  const shares = exit.quantity ?? ('quantity' in order ? order.quantity : 0);
  const displacedAt = state === 'displaced' ? exit.since : exit.displacedAt;
  const cause = state ? 'refused' : 'exit';
  return {
    role: (exit.role ?? order.role) === 'take-profit' ? 'take-profit' : 'stop-loss',
    order: { remaining: shares, ...order, ...terms },
    quantity: state === 'settled' ? 0 : shares,
    cause: lost?.cause ?? order.cause ?? (endsAt ? 'day' : cause),
    reason: lost?.reason ?? order.reason ?? null,
    ...(displacedAt && { displacedAt }),
  };
}

export const keyOf = ({ broker, tradingMode, accountKey }: AccountName) =>
  [broker, tradingMode, accountKey].join(' ');

export function readStored(items: readonly (ProtectedAccount | EarlierExit)[]): ProtectedAccount[] {
  const accounts = new Map<string, ProtectedAccount>();
  for (const item of items) {
    const { account } = item;
    const known = accounts.get(keyOf(account)) ?? startAccount(account);
    const isEarlier = 'order' in item;
    const next = isEarlier ? { ...known, lost: [...known.lost, readEarlier(item)] } : item;
    accounts.set(keyOf(account), next);
  }
  return [...accounts.values()];
}

export const startAccount = ({ broker, tradingMode, accountKey }: AccountName) => ({
  account: { broker, tradingMode, accountKey },
  positions: [],
  openOrders: [],
  lost: [],
});
