/*
 * Runs the chart card in a browser against canned replies, with the date fixed so that the
 * requested ranges are predictable. Each test sets a route per symbol on the shared stage, shows
 * the card, clicks its buttons and checks the visible text. Delayed replies let a test decide when
 * an answer arrives, which exposes mix-ups between ranges or symbols.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { page } from 'vitest/browser';
import { delayReply, openPanelStage, type PanelStage } from '../fixtures/panel-stage';
import { PriceActionChart } from './price-action-chart';

/**
 * Replaced before each test, so routes and recorded requests don't leak into the next one.
 */
let stage: PanelStage;

beforeEach(() => {
  // Still Monday, March 2 in New York.
  vi.setSystemTime('2026-03-03T02:00:00Z');
  // Opened after the date is set, so whatever the card renders already sees the fixed day.
  stage = openPanelStage({});
});
// Restores the real date too, which would otherwise stay mocked for later tests.
afterEach(() => {
  stage.close();
  vi.useRealTimers();
});

/**
 * Two bars, newest first. The range opens at 100, so a close of 110 is a change of +10%; the high
 * is 120, the low 90 and the volume 1.5 million.
 */
const barsClosingAt = (close: number) => ({
  data: [
    { date: '2026-03-02T15:05:00Z', open: 101, high: 120, low: 95, close, volume: 500_000 },
    { date: '2026-03-02T15:00:00Z', open: 100, high: 102, low: 90, close: 101, volume: 1_000_000 },
  ],
});
/**
 * The exact match keeps "1D" or "Vol" from matching a longer name.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true });
const card = () => page.getByRole('region');

it('shows the selected range when an earlier reply arrives late', async () => {
  const slow = delayReply();
  // Only the first range asks for 5-minute bars here, so its reply hangs while YTD is answered at
  // once.
  stage.routes['AAPL'] = ({ url }) =>
    url.searchParams.get('barSize') === '5 mins' ? slow.promise : barsClosingAt(110);
  // The unknown timeframe also checks the fallback to the first range.
  stage.show(<PriceActionChart symbol="AAPL" initialTimeframe="unknown" />);
  await button('YTD').click();
  await expect.element(card()).toHaveTextContent('+10.00%');
  // If this late reply won, the card would show a last price of $96.00 and a change of -4%.
  slow.resolve(barsClosingAt(96));
  await expect.element(card()).toHaveTextContent('Last $110.00H $120.00L $90.00Vol 1.50M');
  // Hiding the volume removes its figure from the legend. The list below also shows that it sends
  // no third request.
  await button('Vol').click();
  await expect.element(card()).toHaveTextContent(/\+10.00%.*L \$90.00(?!Vol)/);
  expect(stage.requestsTo('AAPL').map(({ url }) => url.search)).toEqual([
    // Monday's chart reaches back to Friday.
    expect.stringContaining('startDate=2026-02-27&endDate=2026-03-02'),
    expect.stringContaining('startDate=2026-01-01&endDate=2026-03-02'),
  ]);
});

it('loads the last session on a Sunday after a holiday', async () => {
  // Noon in New York on Easter Sunday. Good Friday was closed, so the last session is Thursday,
  // April 2.
  vi.setSystemTime('2026-04-05T16:00:00Z');
  stage.routes['AAPL'] = () => barsClosingAt(110);
  stage.show(<PriceActionChart symbol="AAPL" initialTimeframe="1D" />);
  await expect.element(card()).toHaveTextContent('+10.00%');
  expect(stage.requestsTo('AAPL')[0]?.url.search).toContain('startDate=2026-04-02');
});

it('shows only the last day in 1D', async () => {
  // The helper lists the newest bar first, hence the order of the names.
  const [last, first] = barsClosingAt(110).data;
  // 18:00 on Friday in New York, in extended hours. Counted in, its open of 50 turns the change to
  // 110 from +10% into +120%.
  const lateOnFriday = { ...first!, date: '2026-02-27T23:00:00Z', open: 50, low: 50 };
  stage.routes['AAPL'] = () => ({ data: [lateOnFriday, first, last] });
  stage.show(<PriceActionChart symbol="AAPL" />);
  await expect.element(card()).toHaveTextContent(/\+10\.00%.*L \$90\.00/);
  await button('5D').click();
  await expect.element(card()).toHaveTextContent(/\+120\.00%.*L \$50\.00/);
});

it('shows no change of a range whose beginning failed to load', async () => {
  // Reports the first requested day as missing, which lies before the first bar, so the whole
  // range is rejected with the warning as its message.
  stage.routes['AAPL'] = ({ url }) => ({
    ...barsClosingAt(110),
    cache: { missingDates: [url.searchParams.get('startDate')] },
    warnings: ['Too many requests.'],
  });
  stage.show(<PriceActionChart symbol="AAPL" initialTimeframe="1Y" />);
  await expect.element(card()).toHaveTextContent('Too many requests.');
  // No percentage may appear anywhere in the card, since the bars that did arrive would give +10%.
  await expect.element(card()).not.toHaveTextContent('%');
});

it("never shows another symbol's prices, and distinguishes errors from missing data", async () => {
  const slow = delayReply();
  stage.routes['AAPL'] = () => barsClosingAt(110);
  stage.routes['MSFT'] = () => slow.promise;
  stage.show(<PriceActionChart symbol="AAPL" />);
  await button('5Y').click();
  await expect.element(card()).toHaveTextContent('$110.00');
  stage.show(<PriceActionChart symbol="MSFT" />);
  // The loading text directly follows the "Vol" button, so no legend figure of AAPL is left
  // between them.
  await expect.element(card()).toHaveTextContent(/Vol\s*Loading chart data…/);
  // The 5Y chosen for AAPL doesn't carry over to the new symbol.
  await expect.element(button('1D')).toHaveAttribute('aria-pressed', 'true');
  slow.resolve(new Response(null, { status: 503 }));
  await expect.element(card()).toHaveTextContent('503');

  // A refusal without a message reads as missing data, unlike the 503 above.
  stage.routes['MSFT'] = () => Response.json({ success: false, data: [] }, { status: 409 });
  await button('Refresh').click();
  await expect.element(card()).toHaveTextContent('No data available for this timeframe.');

  // The same status with a message must show that message instead.
  const error = "MSFT trades outside New York's hours.";
  stage.routes['MSFT'] = () => Response.json({ success: false, data: [], error }, { status: 409 });
  await button('Refresh').click();
  await expect.element(card()).toHaveTextContent(error);
});
