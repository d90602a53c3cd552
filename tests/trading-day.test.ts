/** A user's whole day in the demo, through every subsystem, with a crash at the end. */
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { startMovedClock } from './helpers/moved-clock';
import { stopLater } from './helpers/stop-later';
import { testOnDisplay as test } from './helpers/test-tools';
import { button, openTab, region, see, watchlistRow } from './trading-day/controls';
import { prepareDemoWindow } from './trading-day/demo-window';
import * as housekeeping from './trading-day/housekeeping';
import * as research from './trading-day/research';
import * as trading from './trading-day/trading';

/**
 * The demo's prices are a function of time. From this Wednesday morning on, the symbol stays above
 * its average for longer than the test may take, so the copilot's strategy signals an entry.
 */
const START = Date.parse('2026-12-16T11:00:00-05:00');
const SYMBOL = 'NFLX';
const SLIPPAGE_BPS = '7';

async function expectDayRestored(page: Page): Promise<void> {
  await watchlistRow(page, SYMBOL).click();
  await trading.seeFiredAlert(page, SYMBOL);
  await see(region(page, 'Strategy monitor'), `${SYMBOL} above its average`);
  await button(page, /^Daily briefing.*2026-12-16/).waitFor();
  await openTab(page, 'AI Copilot');
  await see(page, `Create a strategy for ${SYMBOL}`);
  await openTab(page, 'Portfolio');
  await see(page, 'Positions (1)');
  await trading.seeTradeInMonitor(page, SYMBOL);
  const slippage = await housekeeping.openSlippageSetting(page);
  expect(await slippage.inputValue()).toBe(SLIPPAGE_BPS);
}

test(
  'a day from the first run to a traded signal survives a kill',
  { timeout: 600_000 },
  async () => {
    const demo = stopLater(await prepareDemoWindow(startMovedClock(START)));
    const page = await demo.start('/?onboarding=fresh');

    await research.finishFirstRun(page);
    await research.readDailyBrief(page);
    await research.readTodaysMarket(page);
    await research.scanAndWatch(page, SYMBOL);
    await research.researchCompany(page, SYMBOL);

    await trading.askAboutMomentum(page, SYMBOL);
    await trading.armAlert(page, SYMBOL);
    await trading.draftTestAndDeployStrategy(page, SYMBOL);
    await trading.tradeSignal(page);
    await trading.seeFiredAlert(page, SYMBOL);
    await trading.seeTradeInMonitor(page, SYMBOL);

    await housekeeping.changeSlippage(page, SLIPPAGE_BPS);
    await housekeeping.readHelpArticle(page);
    await housekeeping.sendSupportTicket(page);

    await demo.kill();
    await expectDayRestored(await demo.start('/watchlist'));
    expect(demo.problems).toEqual([]);
  },
);
