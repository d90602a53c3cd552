/** The reply of GET `/api/market-status`: whether US stocks trade today. */
export interface MarketStatusReply {
  success: true;
  /** YYYY-MM-DD in Eastern Time, like the weekday. */
  date: string;
  weekday: string;
  /** `offline-fallback` is the offline calendar after a failed Finnhub request. */
  source: 'finnhub' | 'offline' | 'offline-fallback';
  /** ISO 8601 UTC. */
  checkedAt: string;
  /**
   * From Finnhub, whether the regular session was open at `checkedAt`. From the calendar, whether
   * it is a trading day.
   */
  isOpen: boolean;
  /** Closed for the whole day. */
  closed: boolean;
  reason: string | null;
  earlyClose: boolean;
  warning?: string;
  /** Served from today's cache. */
  cached: boolean;
}
