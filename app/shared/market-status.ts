/** The reply of GET `/api/market-status`: whether US stocks trade today. */
export interface MarketStatusReply {
  success: true;
  /** YYYY-MM-DD in Eastern Time, like the weekday. */
  date: string;
  weekday: string;
  /** The fallback is the offline calendar too, after Finnhub had failed. */
  source: 'finnhub' | 'offline' | 'offline-fallback';
  /** ISO 8601 UTC. */
  checkedAt: string;
  /** From Finnhub: whether the regular session was open at `checkedAt`. Else: a trading day. */
  isOpen: boolean;
  /** No trading on the whole day. */
  closed: boolean;
  reason: string | null;
  earlyClose: boolean;
  warning?: string;
  /** Served from today's cache. */
  cached: boolean;
}
