import { isTextKey, type Translate } from '../foundation/i18n';

/** Names an order's status in the user's language. A status without a text stays the broker's. */
export function writeOrderStatus(t: Translate, status: string): string {
  const key = `portfolio.orderStatus.${status.toLowerCase()}` as const;
  return isTextKey(key) ? t(key) : status;
}
