/** The trading monitor with trades of the simulation. */
import { expect, test } from 'vitest';
import { startMarketFeedStandIn } from '../stand-ins/market-feed';
import { openBrowser } from './helpers/browser';
import { startServer } from './helpers/server';
import { openSignedInPage } from './helpers/signed-in-page';

test('shows a trade of the simulation with the chart of its day', async () => {
  const feed = await startMarketFeedStandIn({ seed: 1 });
  const server = await startServer({
    env: { ...feed.environment, SIM_COMMISSION_PER_SHARE: '0.01' },
  });
  const browser = await openBrowser();
  try {
    const trade = async (side: string, capturedPrice: number) => {
      const order = { symbol: 'AAPL', side, orderType: 'market', quantity: 100, capturedPrice };
      const reply = await server.call('/api/manual-orders', { method: 'POST', body: order });
      expect(reply.status).toBe(200);
    };
    await trade('buy', 10);

    const page = await openSignedInPage(browser, `${server.url}/trading-monitor`);
    await page.getByText('Executions (1)').waitFor();

    await trade('sell', 12);
    await page.getByRole('button', { name: 'Refresh Simulation' }).click();
    await page.getByText('Executions (2)').waitFor();
    await page.getByText('+$198.00').first().waitFor();
    await page.getByText('1 green').waitFor();

    await page.getByLabel('Symbol', { exact: true }).selectOption('AAPL');
    // On a weekend it has no bars.
    const chart = page.getByRole('region', { name: 'AAPL on' });
    await chart.getByText('1 min · Market data').waitFor();
  } finally {
    await browser.close();
    await server.stop();
    await feed.stop();
  }
});
