/*
 * Mounts the whole shell in a real browser page on a studio from the fixture, then drives it
 * through run, setControls, server replies, live events and typing. Each test calls open first and
 * checks the text a user would see. The bars and server replies are set before run, because that
 * is when they are loaded.
 */
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { expect, it, onTestFinished } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { barsOf, openStudio } from '../fixtures/open-studio';
import { FullScreenChartShell } from './full-screen-chart-shell';

/**
 * Cleanup is registered before rendering, so the element is removed even if the render throws. The
 * synchronous flush puts the shell on the page before open returns.
 */
function open(...bars: Parameters<typeof openStudio>) {
  const opened = openStudio(...bars);
  const place = document.body.appendChild(document.createElement('div'));
  const root = createRoot(place);
  onTestFinished(() => {
    root.unmount();
    place.remove();
  });
  flushSync(() => root.render(<FullScreenChartShell studio={opened.studio} />));
  return opened;
}

/**
 * This retries until the text is visible or time runs out, so it must be awaited. Taking the first
 * match allows the text to occur more than once.
 */
const see = (text: string | RegExp) => expect.element(page.getByText(text).first()).toBeVisible();

it('shows what to do first, and why a load has failed', async () => {
  const { run, server } = open();
  await see('Press Load Chart to see SOXL on 2025-03-03.');
  await run();
  await see('No price data available for SOXL on 2025-03-03.');
  server.reply = { success: false, error: 'Failed', details: 'Too Many Requests', data: [] };
  await run();
  await see('Too Many Requests');
  expect(page.getByText('No price data').elements()).toHaveLength(0);
});

it('shows the loaded symbol, and the change from the previous day’s close', async () => {
  // The last close of 100 less the earlier day's 50 gives the +$50.00 expected below. 17:58 UTC is
  // 12:58 in New York on this date.
  const days = [
    ...barsOf([50], '2025-03-03T15:00:00Z'),
    ...barsOf([99, 100], '2025-03-04T17:58:00Z'),
  ];
  const { studio, server, run } = open(days);
  await run({ mode: 'realtime', barSize: '1 min' });
  // No run follows this change, so the banner must still name SOXL.
  studio.setControls({ symbol: 'NVDA' });
  await expect.element(page.getByRole('banner')).toHaveTextContent(/^ChartSOXL/);
  await see('+$50.00 vs prev close $50.00 2025-03-03');

  // It is 13:00:00 in New York, in the middle of the bar.
  await see('Updated 12:59:59 ET');
  const bar = barsOf([101], '2025-03-04T18:00:00Z')[0];
  server.emit('live-bar', { symbol: 'SOXL', barSize: '1 min', bar });
  await see('Updated 13:00:00 ET');
});

it('shows no day change when the previous day is missing', async () => {
  const { server, run } = open();
  // The close of 50 is from Friday 28 February. Monday 3 March is reported missing, so that 50
  // must not pass for Tuesday's previous close.
  const data = [...barsOf([50], '2025-02-28T15:00:00Z'), ...barsOf([99], '2025-03-04T17:58:00Z')];
  server.reply = { data, cache: { missingDates: ['2025-03-03'] } };
  await run({ mode: 'realtime', barSize: '1 min' });
  await see('Previous close unavailable');
});

it('shows how a typed date was read, and what is no date', async () => {
  open();
  const start = page.getByLabelText('Start date', { exact: true });
  // Read day first this is 5 February; month first it would be 2 May.
  await start.fill('05/02/2025');
  await userEvent.keyboard('{Enter}');
  await see('Feb 5');
  // There is no month 28, so the entry is dropped and the field returns to the date before it.
  await start.fill('12/28/2024');
  await userEvent.keyboard('{Enter}');
  await see(/12\/28\/2024 isn't a date/);
  await expect.element(start).toHaveValue('05/02/2025');
});
