import type {
  AccountName,
  BrokerOrder,
  MissingExit,
  RefusedOrder,
} from '../../shared/broker-records';

/** Of a refused exit, little is known. */
type ExitTerms = Pick<BrokerOrder, 'orderId' | 'symbol' | 'action'> & Partial<BrokerOrder>;

/** A stop-loss or take-profit that shares are to have. Times are in milliseconds since 1970. */
export interface ProtectiveExit {
  account: AccountName;
  role: MissingExit['role'];
  /** As the broker listed it last. */
  order: ExitTerms;
  /** The shares that are to have it, those included that its entry has still to open. */
  quantity: number;
  /** The position when it was last looked at. */
  held: number;
  averageCost: number | null;
  /** How many of its shares were to have no exit of this kind. */
  free: number;
  /** When its day ends. Null if it outlasts that. */
  endsAt: number | null;
  /** When an act of our own began that may take it away, as long as the outcome is open. */
  displacedAt?: number;
  /** What its entry had bought when that act began to cancel or change it. */
  entryFilled?: number;
  /** Why the broker has it no more, although its shares are to have it. */
  lost?: Pick<MissingExit, 'cause' | 'reason'>;
}

/** The record of earlier versions. */
interface EarlierExit {
  account: AccountName;
  order: RefusedOrder & Partial<Pick<MissingExit, 'cause'>>;
  since: number;
  state: 'working' | 'displaced' | 'missing' | 'settled';
  endsAt?: number;
  terms?: BrokerOrder;
  averageCost?: number | null;
}

export function readStoredExit(stored: ProtectiveExit | EarlierExit): ProtectiveExit {
  if (!('state' in stored)) return stored;
  const { account, order, since, state, endsAt = null, terms, averageCost = null } = stored;
  const { role, quantity, entryId: parentId = null, cause = 'refused', reason } = order;
  return {
    account,
    role: role === 'take-profit' ? role : 'stop-loss',
    order: terms ?? { ...order, role, parentId },
    quantity: state === 'settled' ? 0 : quantity,
    held: 0,
    averageCost,
    free: 0,
    endsAt,
    ...(state === 'displaced' && { displacedAt: since }),
    ...((state === 'missing' || state === 'settled') && { lost: { cause, reason } }),
  };
}
