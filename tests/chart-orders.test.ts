/** Moving an order on the live chart. */
import type { Page } from 'playwright-core';
import { afterAll, expect, test } from 'vitest';
import type { DailyTradesSnapshot } from '../app/shared/broker-records';
import { etDateOf } from '../app/shared/market-time';
import type { OhlcData } from '../app/shared/ohlc-data';
import { startAppInBrowser } from './helpers/app-in-browser';
import { startMiddayClock } from './helpers/moved-clock';
import { openSignedInPage } from './helpers/signed-in-page';

/**
 * The same clock goes to the server through its environment and to the page through a script, so
 * both agree on the time and the day.
 */
const clock = startMiddayClock();

const { server, browser, stop } = await startAppInBrowser({}, { env: clock.env });
afterAll(stop);

/** Pairs trade at any hour, so the test doesn't depend on the day. */
const symbol = 'SOL-USD';

/** Places a stop at the edge of the visible prices, where the market doesn't reach it. */
async function placeStop(): Promise<void> {
  const date = etDateOf(Date.now());
  const path = `/api/trading-monitor/ohlc-data/${symbol}?date=${date}&barSize=1%20min`;
  const { data } = (await server.call(path)).body as OhlcData;
  // Only the last 100 one-minute bars count, as an approximation of what the chart shows.
  const bars = data.slice(-100);
  const [low, high] = [
    Math.min(...bars.map((bar) => bar.low)),
    Math.max(...bars.map((bar) => bar.high)),
  ];
  // The edge farther from the last close is chosen. With a low of 100, a high of 110 and a close
  // of 108, the middle is 105, so the result is a sell stop at 100, which triggers only after a
  // fall of 8.
  const isNearHigh = bars.at(-1)!.close > (low + high) / 2;
  const order = isNearHigh ? { side: 'sell', stopPrice: low } : { side: 'buy', stopPrice: high };
  const body = { ...order, symbol, orderType: 'stop', quantity: 1 };
  expect(await server.call('/api/manual-orders', { method: 'POST', body })).toMatchObject({
    status: 200,
    body: { success: true },
  });
}

const readOrders = async () =>
  ((await server.call('/api/orders/daily-trades')).body as DailyTradesSnapshot).openOrders;

/** The y position at which the chart lets the user drag an order. */
async function findOrder(page: Page, { x, y, height }: { x: number; y: number; height: number }) {
  // The chart draws on a canvas, so an order can't be located as an element. The resize cursor in
  // an inline style is the sign that the mouse is over one.
  const cursor = '[...document.querySelectorAll("[style*=ns-resize]")].length';
  // The scan goes down in steps of 5 pixels. On success it leaves the mouse on the order, which
  // the caller relies on when it presses the button.
  for (let at = y + 10; at < y + height; at += 5) {
    await page.mouse.move(x, at);
    if (Number(await page.evaluate(cursor)) > 0) return at;
  }
  throw new Error('There is no order on the chart.');
}

test('dragging a stop changes its trigger, once', async () => {
  await placeStop();
  const [placed] = await readOrders();
  const page = await openSignedInPage(browser, server.url, {
    watchlist: [symbol],
    scripts: [clock.script],
  });
  // The closing price appears only with loaded bars, so the chart is measured after that.
  await page.getByText(/^C \$/).waitFor();

  const chart = (await page.locator('.tv-lightweight-charts').boundingBox())!;
  const x = chart.x + 200;
  const y = await findOrder(page, { ...chart, x });
  await page.mouse.down();
  // Moving 12 pixels down means a lower price, hence the comparison with the placed trigger below.
  // The intermediate steps make it a drag instead of a jump.
  await page.mouse.move(x, y + 12, { steps: 4 });
  await page.mouse.up();
  const trigger = page.getByLabel('Stop Trigger');
  await trigger.waitFor();
  const wanted = Number(await trigger.inputValue());
  expect(wanted).toBeLessThan(placed!.auxPrice!);
  // The drag alone only fills the form; the order at the broker keeps its trigger until the button
  // is pressed.
  expect(await readOrders()).toMatchObject([{ auxPrice: placed!.auxPrice }]);

  await page.getByRole('button', { name: /^Modify Order/ }).click();
  // toMatchObject also compares the length of an array, so a second order left by the change would
  // fail here.
  await expect.poll(readOrders).toMatchObject([{ auxPrice: wanted, totalQuantity: 1 }]);
});
