/** Signals of a Python strategy on the page: toast, ticket, broker and monitor. */
import { expect, onTestFinished, test } from 'vitest';
import type { AccountSnapshot, DailyTradesSnapshot } from '../app/shared/broker-records';
import { startMarketFeedStandIn } from '../stand-ins/market-feed';
import { openBrowser } from './helpers/browser';
import { startMiddayClock } from './helpers/moved-clock';
import { startServer } from './helpers/server';
import { openSignedInPage } from './helpers/signed-in-page';

const clock = startMiddayClock();

const code = `
def evaluate(bars, position, params):
    if position["side"] != "flat":
        return {"action": "exit"}
    close = bars[-1]["close"]
    return {"action": "enter_long", "stop_loss": close * 0.8, "take_profit": close * 1.2}
`;

test('an exit signal closes the position and its bracket, but no other order', async () => {
  // Trades at any hour, so the test doesn't depend on the day.
  const symbol = 'ETH-USD';
  const feed = await startMarketFeedStandIn({ seed: 1 });
  onTestFinished(() => feed.stop());
  const server = await startServer({ env: { ...feed.environment, ...clock.env } });
  onTestFinished(() => server.stop());
  const browser = await openBrowser();
  onTestFinished(() => browser.close());

  const post = (address: string, body = {}) => server.call(address, { method: 'POST', body });
  async function readAccount() {
    const { positions } = (await server.call('/api/positions')).body as AccountSnapshot;
    const { openOrders } = (await server.call('/api/orders/daily-trades'))
      .body as DailyTradesSnapshot;
    return { positions: positions.length, orders: openOrders.map(({ role }) => role).sort() };
  }
  await post('/api/manual-orders', { symbol, side: 'buy', quantity: 1, limitPrice: 1 });
  await post('/api/python-strategies', { name: 'Flip', symbol, code });
  // Outside its session, so that only "Run now" evaluates it.
  await post('/api/python-strategies/flip/deploy', { sessionStart: '04:00', sessionEnd: '04:01' });

  const page = await openSignedInPage(browser, server.url, {
    watchlist: [symbol],
    scripts: [clock.script],
  });
  const click = (name: string) => page.getByRole('button', { name, exact: true }).click();

  const monitor = page.getByRole('region', { name: 'Strategy monitor' });
  /** The runner caches broker replies, so a single run may miss a fill. */
  const runUntilShown = (text: string | RegExp) =>
    expect
      .poll(
        async () => {
          if (await page.getByText(text).isVisible()) return true;
          // By keyboard, since a toast may cover the button.
          await monitor.getByRole('button', { name: /^Run/ }).press('Enter');
          await monitor.getByRole('button', { name: 'Run now' }).waitFor();
          return false;
        },
        { interval: 1000 },
      )
      .toBe(true);

  await runUntilShown('Review order');
  await click('Review order');
  await click('Route Buy Order');
  await expect
    .poll(readAccount)
    .toEqual({ positions: 1, orders: ['parent', 'stop-loss', 'take-profit'] });

  await runUntilShown('Exit at');
  await click('Review order');
  await click('Route Sell Order');
  await expect.poll(readAccount).toEqual({ positions: 0, orders: ['parent'] });
  await runUntilShown(/\$[\d,.]+ [01]\/1 /);
});
