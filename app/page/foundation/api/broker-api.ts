import { textOfReply, type ApiErrorReply } from '../../../shared/api';
import type {
  AccountName,
  AccountReply,
  BrokerActionResult,
  BrokerStatusReport,
  DailyTradesReply,
  OrderId,
} from '../../../shared/broker-records';
import { AppError } from '../../../shared/errors';
import type { ManualOrderReply, ManualOrderRequest } from '../../../shared/manual-orders';
import { timeInForceOf } from '../../../shared/order-day-end';
import type { PositionExitReply, PositionExitRequest } from '../../../shared/position-exits';
import { apiHttp } from './api-http';
import {
  normalizeDailyTradesResponse,
  normalizePositionsResponse,
  type AccountView,
  type DailyTradesView,
} from './broker-replies';
import { cachedRequest, type RequestTable } from './cached-request';
import { STATUS_TIMEOUT_MS } from './status-timeout';

/** Panels poll at the same time, so they share one request. */
const SHARED_MS = 2_000;
const positions: RequestTable<AccountView> = new Map();
const dailyTrades: RequestTable<DailyTradesView> = new Map();

interface ReadOptions {
  /** Bypasses the cache and any shared in-flight request. */
  forceRefresh?: boolean;
}

/** What has failed at the broker also has status 200. */
function assertDone(
  reply: AccountReply | DailyTradesReply | BrokerActionResult | ApiErrorReply,
): void {
  if (reply.success === false) {
    throw new AppError(textOfReply(reply, 'Broker connection is unavailable'));
  }
}

export function fetchPositions({ forceRefresh = false }: ReadOptions = {}): Promise<AccountView> {
  const read = async () => {
    const askedAt = Date.now();
    const reply = await apiHttp.get<AccountReply>('/api/positions', { timeoutMs: 15_000 });
    assertDone(reply);
    return { ...normalizePositionsResponse(reply), askedAt };
  };
  return forceRefresh ? read() : cachedRequest(positions, 'positions', SHARED_MS, read);
}

export function fetchDailyTrades({
  forceRefresh = false,
}: ReadOptions = {}): Promise<DailyTradesView> {
  const read = async () => {
    const reply = await apiHttp.get<DailyTradesReply>('/api/orders/daily-trades');
    assertDone(reply);
    return normalizeDailyTradesResponse(reply);
  };
  return forceRefresh ? read() : cachedRequest(dailyTrades, 'daily-trades', SHARED_MS, read);
}

export function getBrokerStatus(): Promise<BrokerStatusReport> {
  return apiHttp.get('/api/broker-status', { timeoutMs: STATUS_TIMEOUT_MS });
}

/**
 * Rejects unless the broker has taken the cancel. Cancels nothing while another account is active: an order
 * there may have the same id.
 */
export async function cancelOrder(
  orderId: OrderId,
  account: AccountName | undefined,
): Promise<void> {
  const path = `/api/orders/${encodeURIComponent(orderId)}/cancel`;
  assertDone(await apiHttp.post<BrokerActionResult | ApiErrorReply>(path, { account }));
}

export function submitManualOrder(order: ManualOrderRequest): Promise<ManualOrderReply> {
  return apiHttp.post('/api/manual-orders', { tif: timeInForceOf(order), ...order });
}

/** Longer than the server takes for all steps of an exit together. */
const EXIT_TIMEOUT_MS = 90_000;

/** Rejects if the request is invalid, or if its outcome is unknown because the reply was lost. */
export function postPositionExit(exit: PositionExitRequest): Promise<PositionExitReply> {
  const tif = timeInForceOf({ ...exit, closesOnly: true });
  return apiHttp.post('/api/position-exits', { tif, ...exit }, { timeoutMs: EXIT_TIMEOUT_MS });
}
