import { wholePosition } from '../../../shared/exit-cover';
import { instrumentListing } from '../../../shared/instruments';
import { waitsForOpen } from '../../../shared/strategy-order-rules';
import { isSameSymbol } from '../../../shared/symbols';
import { formatInteger } from '../../foundation/format';
import type { Translate } from '../../foundation/i18n';
import type { Ticket, TicketFigures, TicketHost } from './order-logic';
import { listExits } from './ticket-messages';
import type { TradingAccount } from './use-trading-account';

interface OrderToCheck {
  ticket: Ticket;
  figures: TicketFigures;
  account: TradingAccount;
}

/** Lists what the user should know before sending the order. */
export function listWarnings(
  t: Translate,
  { symbol, openPositionQuantity, leftoverExits, foreignListing, isPriceOld }: TicketHost,
  { ticket: { edit, orderType, locksPrice }, figures, account }: OrderToCheck,
  now: number,
): string[] {
  const held = wholePosition(openPositionQuantity ?? 0);
  const opened = figures.quantity - Math.abs(held);
  const isTurn = !edit && !figures.takesExits && opened > 0;
  const terms = { symbol, orderType, lockCapturedPrice: locksPrice };
  const isHeld = !edit && account.kind !== null && waitsForOpen(terms, account.broker, now);
  const steps = leftoverExits
    .filter(({ order }) => isSameSymbol(order.symbol, symbol))
    .map(({ order, quantity }) => {
      const exit = listExits([order]);
      return quantity > 0
        ? t('tradingOrders.reduceExit', { exit, quantity })
        : t('tradingOrders.cancelExit', { exit });
    });
  return [
    foreignListing &&
      t('tradingOrders.otherSecurity', {
        symbol: foreignListing.name,
        listing: instrumentListing(foreignListing),
      }),
    steps.length > 0 && t('tradingOrders.exitsTooLarge', { steps: steps.join(', ') }),
    // Beyond the position that it closes, the order has no exits.
    isTurn &&
      t(held > 0 ? 'tradingOrders.turnsShort' : 'tradingOrders.turnsLong', {
        held: formatInteger(Math.abs(held)),
        opened: formatInteger(opened),
      }),
    // The market may have passed the order's stop-loss, which then protects nothing.
    isPriceOld && t('PRICE_OUTDATED', { symbol }),
    figures.isStopPassed && t('tradingOrders.stopPassed'),
    isHeld && t('WAITS_FOR_OPEN'),
  ].filter((warning) => typeof warning === 'string');
}
