import { expect, test, vi } from 'vitest';
import { codedText } from '../../shared/coded-texts';
import { AppError } from '../../shared/errors';
import { isMarketOrder } from '../../shared/exit-cover';
import { buildManualOrderRequest } from '../manual-order';
import { broker, now, openRouter, setUpBroker } from './fixtures/exit-broker';
import { makeOrder, market, stop } from '../../shared/exit-plans/fixtures/orders';

setUpBroker();

// The broker is asked again and again without a pause, and fills a purchase meanwhile.
vi.mock('node:timers/promises', () => ({
  setTimeout: async () => {
    broker.openOrders = broker.openOrders.filter((order) => !isMarketOrder(order));
  },
}));

const alone = { ...stop, parentId: null };
const sale = makeOrder('sale', { parentId: null });
const atLimit = { orderType: 'limit', limitPrice: 99 };

test.each([
  ['gives way to a purchase at market, and comes back', 6, [alone], {}, true],
  ['stays if the purchase may wait for its price', 6, [alone], atLimit, false],
  ['stays beside a sale at a limit, which wouldn’t come back', 6, [alone, sale], {}, false],
  ['that is to open a short position stays', 0, [alone], {}, false],
])('a stop order %s', async (_, position, openOrders, terms, isSent) => {
  Object.assign(broker, { position, openOrders });
  broker.onSubmit = ({ side }) => {
    if (broker.openOrders.length > 0) throw new AppError(codedText('ALPACA_WASH_TRADE'));
    if (side === 'buy') broker.openOrders = [{ ...market, action: 'BUY' }];
  };
  const order = { symbol: 'ETH-USD', side: 'buy', orderType: 'market', quantity: 3, ...terms };
  const router = openRouter();
  await router.readAccount();
  const sent = router.submitOrder(buildManualOrderRequest(order, now()).payload, {}, () => []);
  if (isSent) await sent;
  else await expect(sent).rejects.toThrow('SELL');
  const calls = ['buy 3', ...(isSent ? ['cancel stop', 'buy 3', 'sell 6 at 95'] : [])];
  expect(broker.calls).toEqual(calls);
  expect(broker.openOrders).toMatchObject(isSent ? [{ orderId: 'restored' }] : openOrders);
});
