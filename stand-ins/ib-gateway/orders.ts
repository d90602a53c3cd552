import { nameOf } from './contracts';

/** An order's fields as sent by a client, up to those that the stand-in supports. */
export interface OrderTerms {
  symbol: string;
  action: string;
  totalQuantity: number;
  orderType: string;
  lmtPrice: number | null;
  auxPrice: number | null;
  tif: string;
  ocaGroup: string;
  account: string;
  orderRef: string;
  parentId: number;
  outsideRth: boolean;
  goodAfterTime: string;
  goodTillDate: string;
  /** The trailing stop's trigger; its `auxPrice` is the distance from the market. */
  trailStopPrice?: number;
}

/** Remaining fields of an order entered in TWS. */
export const typedOrder = {
  totalQuantity: 1,
  orderType: 'LMT',
  lmtPrice: null,
  auxPrice: null,
  tif: 'GTC',
  ocaGroup: '',
  account: '',
  orderRef: '',
  parentId: 0,
  outsideRth: false,
  goodAfterTime: '',
  goodTillDate: '',
};

/** `Held` is our own status: received, but not yet submitted by the last order of its group. */
export type OrderStatus =
  'Held' | 'PreSubmitted' | 'Submitted' | 'PendingCancel' | 'Filled' | 'Cancelled' | 'Inactive';

export interface Order extends OrderTerms {
  clientId: number;
  orderId: number;
  permId: number;
  status: OrderStatus;
  filled: number;
  avgFillPrice: number;
  /** A stop whose trigger was reached. */
  triggered: boolean;
  /** Why a valid order is inactive, such as missing shares. */
  whyHeld: '' | 'locate';
  /** The broker has rejected it after submission. Its status tells only until it is cancelled. */
  isRefused: boolean;
  placedAt: number;
  doneAt: number | null;
}

export interface Execution {
  order: Order;
  execId: string;
  at: number;
  shares: number;
  price: number;
  cumQty: number;
  avgPrice: number;
}

const orderFields =
  `orderId conId symbol secType expiry strike right multiplier exchange primaryExchange currency
  localSymbol tradingClass secIdType secId action totalQuantity orderType lmtPrice auxPrice tif
  ocaGroup account openClose origin orderRef transmit parentId blockOrder sweepToFill displaySize
  triggerMethod outsideRth hidden sharesAllocation discretionaryAmt goodAfterTime goodTillDate`.split(
    /\s+/,
  );

export function readOrder(fields: string[]) {
  const sent = Object.fromEntries(orderFields.map((name, index) => [name, fields[index] ?? '']));
  const text = (name: string) => sent[name] ?? '';
  const price = (name: string) => (text(name) === '' ? null : Number(text(name)));
  const terms: OrderTerms = {
    symbol: nameOf(Number(text('conId'))) ?? text('symbol'),
    action: text('action'),
    totalQuantity: Number(text('totalQuantity')),
    orderType: text('orderType'),
    lmtPrice: price('lmtPrice'),
    auxPrice: price('auxPrice'),
    tif: text('tif') || 'DAY',
    ocaGroup: text('ocaGroup'),
    account: text('account'),
    orderRef: text('orderRef'),
    parentId: Number(text('parentId')),
    outsideRth: text('outsideRth') === '1',
    goodAfterTime: text('goodAfterTime'),
    goodTillDate: text('goodTillDate'),
  };
  return { orderId: Number(text('orderId')), terms, transmit: text('transmit') === '1' };
}

/** An inactive order counts as open, because the broker may activate it again. */
export const isOpen = ({ status }: Order) => status !== 'Filled' && status !== 'Cancelled';

export const isStop = ({ orderType }: OrderTerms) => /^(STP|TRAIL)/.test(orderType);

export interface Refusal {
  code: number;
  text: string;
}

/** Checks that the Gateway itself makes before it submits an order. */
export function findFault(terms: OrderTerms, known: boolean): Refusal | null {
  const { orderType, lmtPrice, auxPrice, totalQuantity } = terms;
  const refuse = (code: number, text: string) => ({ code, text });
  if (!known) return refuse(200, 'No security definition has been found for the request');
  if (terms.action !== 'BUY' && terms.action !== 'SELL') {
    return refuse(321, `Error validating request: invalid side ${terms.action}`);
  }
  if (!(totalQuantity > 0)) return refuse(434, 'The order size cannot be zero.');
  if (totalQuantity % 1 !== 0) {
    return refuse(10243, 'Fractional-sized order cannot be placed via API.');
  }
  if (!['MKT', 'LMT', 'STP', 'STP LMT'].includes(orderType)) {
    return refuse(387, 'Unsupported order type for this exchange and security type.');
  }
  if (orderType.includes('LMT') && lmtPrice === null) {
    return refuse(321, 'Error validating request: a limit price is missing');
  }
  if (orderType.startsWith('STP') && auxPrice === null) {
    return refuse(321, 'Error validating request: a stop price is missing');
  }
  for (const price of [lmtPrice, auxPrice]) {
    const steps = (price ?? 0) * (price !== null && price < 1 ? 10_000 : 100);
    if (Math.abs(steps - Math.round(steps)) > 1e-6) {
      return refuse(
        110,
        'The price does not conform to the minimum price variation for this contract.',
      );
    }
  }
  return null;
}
