/*
 * Renders the live chart in a real browser and checks it from outside: by the texts painted on its
 * canvases, the pointer's cursor, the stored drawings and the callbacks it makes. A test calls
 * `open` once to mount the component, then `change` to merge new props over those last shown. Both
 * resolve after two animation frames, because the chart paints later than React commits. Texts are
 * collected by a spy on `fillText`, and `read` empties that record, so what a test sees depends on
 * when it last read. Storage, mock calls and the document are reset around each test.
 */
import '../../styles.css';
import { flushSync } from 'react-dom';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, describe, expect, it, vi, type MockInstance } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import type { BrokerOrder } from '../../../shared/broker-records';
import type { MarketBar } from '../../../shared/market-bars';
import { I18nProvider } from '../../foundation/i18n';
import { initialComparison } from '../desk/states';
import { WatchListChart } from './watch-list-chart';

/** One-minute bars around 100 dollars, up to now. */
const minutes = (count: number): MarketBar[] =>
  Array.from({ length: count }, (_, index) => {
    // The newest bar is one minute old and the first is `count` minutes old. Each call reads the
    // clock anew, so two calls give slightly different dates.
    const date = new Date(Date.now() - (count - index) * 60_000).toISOString();
    // Closes swing between 99 and 101, and with the 0.1 margins all prices stay within 98.9 to
    // 101.1. Tests choose order prices inside or outside that band on purpose.
    const close = 100 + Math.sin(index / 9);
    return { date, open: close - 0.05, high: close + 0.1, low: close - 0.1, close, volume: 100 };
  });

/**
 * `fields` is spread last, so it overrides the defaults. Both prices start as null, so a test has
 * to name the one that it relies on.
 */
const order = (orderId: string, fields: Partial<BrokerOrder>): BrokerOrder =>
  ({
    orderId,
    symbol: 'SPY',
    action: 'SELL',
    orderType: 'LMT',
    role: 'parent',
    totalQuantity: 10,
    lmtPrice: null,
    auxPrice: null,
    status: 'Submitted',
    remaining: 10,
    filled: 0,
    ...fields,
  }) as BrokerOrder;
const limit = order('take', { lmtPrice: 101 });
/**
 * Carries two prices, so a test can tell which one the chart moves: the trigger of 99, not the
 * limit of 98.5.
 */
const stop = order('stop', { orderType: 'STP LMT', auxPrice: 99, lmtPrice: 98.5 });

type Props = Parameters<typeof WatchListChart>[0];

const onOrderEdit = vi.fn<Props['onOrderEdit']>();
const onHoverDataChange = vi.fn<Props['onHoverDataChange']>();
const onVisibleBarsChange = vi.fn<Props['onVisibleBarsChange']>();

/**
 * The base for every test. `open` starts from it again, so props from an earlier test don't leak
 * into the next.
 */
const empty: Props = {
  symbol: 'SPY',
  data: [],
  loading: false,
  barSize: '1 min',
  chartType: 'candle',
  previousClose: 99,
  comparison: initialComparison,
  activeOrders: [],
  position: undefined,
  editedOrder: null,
  externalAnnotations: [],
  onClearExternalAnnotations: () => {},
  onOrderEdit,
  onHoverDataChange,
  onVisibleBarsChange,
};
/**
 * The props of the latest render. `change` writes it, so a test passes only what differs.
 */
let shown: Props;
let root: Root;
let write: MockInstance<CanvasRenderingContext2D['fillText']>;

/** Resolves once the chart has its size and is drawn. */
const drawn = () =>
  new Promise<void>((resolve) =>
    requestAnimationFrame(() => requestAnimationFrame(() => resolve())),
  );

/**
 * `flushSync` commits the render before the wait for the frames begins; otherwise the two frames
 * could pass before the new props are in the document. The key remounts the component when the
 * symbol changes, which makes it load that symbol's drawings.
 */
function change(props: Partial<Props>): Promise<void> {
  shown = { ...shown, ...props };
  flushSync(() =>
    root.render(
      <I18nProvider>
        <WatchListChart key={shown.symbol} {...shown} />
      </I18nProvider>,
    ),
  );
  return drawn();
}

/**
 * Pinned to the window's upper left corner, so that `clientX` and `clientY` of dispatched events,
 * positions inside the chart and bounding rectangles all share one origin. Call it once per test,
 * since only the last root is unmounted afterwards.
 */
function open(props: Partial<Props>): Promise<void> {
  const place = document.body.appendChild(document.createElement('div'));
  Object.assign(place.style, { position: 'fixed', inset: '0 auto auto 0' });
  Object.assign(place.style, { width: '800px', height: '500px' });
  root = createRoot(place);
  shown = empty;
  return change(props);
}

// Storage has to be empty before `open`, because the drawings are loaded during the first render.
beforeEach(() => {
  localStorage.clear();
  vi.clearAllMocks();
  write = vi.spyOn(CanvasRenderingContext2D.prototype, 'fillText');
});
// Unmounts first, so that the component's cleanup still finds its elements. Emptying the body also
// removes the frame that one test adds.
afterEach(() => {
  root.unmount();
  document.body.replaceChildren();
});

const button = (name: string) => page.getByRole('button', { name, exact: true });
const press = (x: number, y: number) => userEvent.click(chart(), { position: { x, y } });
/**
 * The element around the library's own, which is where the chart sets the cursor that `findLine`
 * reads.
 */
const chart = () => document.querySelector<HTMLElement>('.tv-lightweight-charts')!.parentElement!;
/** Returns the texts drawn onto canvases since the last call. */
async function read() {
  await drawn();
  // `splice(0)` takes the calls out of the mock, so the next read starts from nothing. Several
  // frames may have painted the same text, hence the sets, maps and `findLast` in the tests. The
  // two characters removed are invisible marks that isolate text direction.
  return write.mock.calls
    .splice(0)
    .map(([text, x, y]) => ({ text: text.replaceAll(/[\u2068\u2069]/g, ''), x, y }));
}

// The previous close stands for whether the symbol is known: without one, a misspelling is the
// likelier reason for an empty chart.
it('an empty chart questions the symbol’s spelling only without a previous close', async () => {
  await open({ previousClose: null });
  await expect.element(page.getByText('check how the symbol is written')).toBeVisible();
  await change({ previousClose: 99 });
  await expect.element(page.getByText("It hasn't traded yet today.")).toBeVisible();
});

describe('orders on the chart', () => {
  /** Returns the height of the first order line at or below `from`. */
  function findLine(from: number): number {
    // The cursor is read right after the dispatch, without waiting for a frame, so this relies on
    // the chart setting it while it handles the move.
    const isTaken = (clientY: number) => {
      const move = new MouseEvent('mousemove', { bubbles: true, clientX: 300, clientY });
      chart().querySelector('canvas')!.dispatchEvent(move);
      return chart().style.cursor === 'ns-resize';
    };
    // Steps down pixel by pixel and has no lower bound, so there must be a line at or below
    // `from`.
    let top = from;
    while (!isTaken(top)) top += 1;
    let bottom = top;
    while (isTaken(bottom + 1)) bottom += 1;
    // The middle of the band in which the line can be grabbed. If 97 to 103 answer, the line is at
    // 100.
    return (top + bottom) / 2;
  }

  const drag = (from: number, to: number) =>
    userEvent.dragAndDrop(chart(), chart(), {
      sourcePosition: { x: 300, y: from },
      targetPosition: { x: 320, y: to },
    });

  // Dragging only asks for a change. The line's place afterwards depends on the `editedOrder` that
  // the parent passes back.
  it('request one price change when dragged: a stop for its trigger price', async () => {
    await open({ data: minutes(200), activeOrders: [limit, stop] });
    const limitY = findLine(0);
    // Starts 15 pixels lower to get past the band of the limit order, which would otherwise be
    // found again.
    const stopY = findLine(limitY + 15);
    // Interpolates between the two known lines, which are 2 dollars apart. With the limit at 100
    // and the stop at 300, a height of 240 gives 101 - 140 / 200 * 2 = 99.6.
    const priceAt = (y: number) => 101 - ((y - limitY) / (stopY - limitY)) * 2;

    await drag(stopY, stopY - 60);
    expect(onOrderEdit).toHaveBeenCalledOnce();
    const [request] = onOrderEdit.mock.calls[0]!;
    expect(request).toMatchObject({ orderId: 'stop', quantity: 10, originalPrice: 99 });
    expect(request.newPrice).toBeCloseTo(priceAt(stopY - 60), 1);
    // The requested price has to be in whole cents, whatever pixel the drag ends on.
    expect(request.newPrice).toBe(Math.round(request.newPrice * 100) / 100);
    // The line stays there while the ticket holds the change.
    await change({ editedOrder: request });
    expect(Math.abs(findLine(stopY - 70) - (stopY - 60))).toBeLessThan(2);
    await change({ editedOrder: null });
    expect(findLine(limitY + 15)).toBe(stopY);
    // The change waits in a ticket that isn't shown, and a strategy has moved the stop.
    await change({ editedOrder: { ...request, originalPrice: 97 } });
    expect(findLine(limitY + 15)).toBe(stopY);
  });

  it('are labelled at the edge beyond which they lie, and dragged from there', async () => {
    // Both prices lie outside the 98.9 to 101.1 that the bars cover, one beyond each edge.
    const exits = [
      order('target', { role: 'take-profit', lmtPrice: 110 }),
      order('stop', { role: 'stop-loss', auxPrice: 95 }),
    ];
    await open({ data: minutes(200), activeOrders: exits });
    const labels = (await read()).filter(({ text }) => /[↑↓]$/.test(text));
    expect(new Set(labels.map(({ text }) => text))).toEqual(
      new Set(['TP 10  110.00 ↑', 'SL 10  95.00 ↓']),
    );
    // Takes the height from the latest paint and drops the label at half the chart's height, where
    // the price is near 100.
    await drag(labels.findLast(({ text }) => text.startsWith('SL'))!.y, 250);
    expect(onOrderEdit).toHaveBeenCalledOnce();
    const [request] = onOrderEdit.mock.calls[0]!;
    expect(request).toMatchObject({ orderId: 'stop', originalPrice: 95 });
    expect(Math.abs(request.newPrice - 100)).toBeLessThan(2);
  });

  it('have no second label if they lie close together beyond an edge', async () => {
    const limits = [90, 90.01].map((lmtPrice) => order(`${lmtPrice}`, { action: 'BUY', lmtPrice }));
    await open({ data: minutes(200), activeOrders: limits });
    // Discards the texts of the first paint, so that only those painted after the next bar arrives
    // are examined.
    await read();
    await change({ data: minutes(201) });
    const labels = (await read()).filter(({ text }) => text.startsWith('BUY'));
    const heights = new Map(labels.map(({ text, y }) => [text, y]));
    const [farther, nearer] = ['BUY LMT 10  90.00 ↓', 'BUY LMT 10  90.01 ↓'];
    // Equal sets mean that no other text starting with BUY was painted, such as a second form of
    // the same label. The lower price has to be the lower label, which means a greater `y`.
    expect(new Set(heights.keys())).toEqual(new Set([farther, nearer]));
    expect(heights.get(farther)).toBeGreaterThan(heights.get(nearer)!);
  });

  it('request nothing after a mere click, or if filled during the drag', async () => {
    await open({ data: minutes(200), activeOrders: [limit, stop] });
    const y = findLine(0);
    // Moves 20 pixels sideways but only 2 in height, which must still count as a click.
    await drag(y, y + 2);
    const mouse = (type: string, clientY: number) =>
      chart()
        .querySelector('canvas')!
        .dispatchEvent(new MouseEvent(type, { bubbles: true, clientX: 300, clientY }));
    // Dispatched one by one, because the order has to disappear between the press and the release.
    // The helper `drag` would do both in one go.
    mouse('mousedown', y);
    mouse('mousemove', y + 40);
    await change({ activeOrders: [stop] });
    mouse('mouseup', y + 40);
    expect(onOrderEdit).not.toHaveBeenCalled();
  });
});

describe('drawings', () => {
  const stored = () => JSON.parse(localStorage.getItem('chart_drawings_v1')!) as object;

  // Leaves one trendline and one note. The trendline's second press, at 740, falls to the right of
  // the newest bar. The note has spaces around it and is longer than the chart shows, so it also
  // covers trimming and the length limit.
  async function draw() {
    await button('Trendline').click();
    await press(200, 300);
    await press(740, 200);
    await button('Note').click();
    await press(400, 250);
    await userEvent.fill(page.getByRole('textbox'), '  Bought the dip at the lower band again ');
    await userEvent.keyboard('{Enter}');
  }
  const findNote = async () =>
    // The chart has no room for more, so neither has the field.
    (await read()).findLast(({ text }) => text === 'Bought the dip at the lower band');

  it('accept two quick clicks, the space behind the newest bar, and a text', async () => {
    const data = minutes(200);
    await open({ data });
    await draw();
    expect(await findNote()).toBeDefined();
    const { SPY: drawings } = stored() as { SPY: { end: { time: number } }[] };
    expect(drawings).toMatchObject([{ kind: 'trendline' }, { kind: 'note' }]);
    // Drawings keep seconds, while `Date.parse` gives milliseconds.
    expect(drawings[0]!.end.time * 1000).toBeGreaterThan(Date.parse(data.at(-1)!.date));

    // The note tool stays selected after a note is added, so this press opens the dialog again
    // without the button. Closing it must leave the two stored drawings as they are.
    await press(500, 250);
    await button('Close without a note').click();
    expect((stored() as { SPY: [] }).SPY).toHaveLength(2);
  });

  it('belong to their symbol, and keep their time in every bar size', async () => {
    const data = minutes(200);
    await open({ data });
    await draw();
    const before = await findNote();
    // The new key mounts a fresh component, so the trendline and note of SPY must not appear here.
    await change({ symbol: 'QQQ' });
    expect(await findNote()).toBeUndefined();
    await expect.element(button('Clear drawings')).toBeDisabled();

    // Keeps the indexes 4, 9 and so on up to 199, which makes 40 bars that still end with the same
    // newest one. The note's time is now at another bar position, so its `x` has to change.
    const everyFifth = data.filter((_, index) => index % 5 === 4);
    await change({ symbol: 'SPY', barSize: '5 mins', data: everyFifth });
    const after = await findNote();
    expect(after).toBeDefined();
    expect(after!.x).not.toBeCloseTo(before!.x, 0);
    await button('Clear drawings').click();
    // Clearing removes the symbol's entry altogether instead of leaving an empty list.
    expect(stored()).toEqual({});
  });

  it('are merged between two windows, without damaged ones', async () => {
    // The frame shares this page's storage but counts as another document. Browsers send storage
    // events only to documents other than the writer, so writing through the frame is what makes
    // the chart hear of it.
    const frame = document.body.appendChild(document.createElement('iframe'));
    const otherWindow = frame.contentWindow!.localStorage;
    const level = { kind: 'horizontal', price: 100 };
    // An entry that is no object, a note without a point and a price that is a string.
    const damaged = [null, { kind: 'note', text: 'Nowhere' }, { kind: 'horizontal', price: '1' }];
    otherWindow.chart_drawings_v1 = JSON.stringify({ SPY: damaged, QQQ: 5 });
    await open({ data: minutes(200) });
    await expect.element(button('Clear drawings')).toBeDisabled();

    otherWindow.chart_drawings_v1 = JSON.stringify({ SPY: [...damaged, level] });
    await expect.element(button('Clear drawings')).toBeEnabled();
    await draw();
    // `toMatchObject` compares the length of arrays too, so this also shows that the damaged
    // entries were dropped when the new drawings were merged in.
    expect(stored()).toMatchObject({ SPY: [level, { kind: 'trendline' }, { kind: 'note' }] });
  });

  it('have labels clear of the toolbar and the logo', async () => {
    const data = minutes(200);
    await open({ data });
    // Twelve levels from 98.70 to 101.12, spread over the height of the chart so that some fall
    // beside the toolbar and the logo.
    const prices = Array.from({ length: 12 }, (_, index) => 98.7 + index * 0.22);
    await change({
      externalAnnotations: prices.map((price) => ({
        ...({ kind: 'horizontal', id: `${price}`, color: '#123456', label: 'Level' } as const),
        price,
      })),
    });
    const labels = (await read()).filter(({ text }) => text.startsWith('AI · '));
    // Guards the loop below, which would pass without checking anything if no label were painted.
    expect(new Set(labels.map(({ text }) => text)).size).toBeGreaterThan(8);
    const covered = [button('Trendline').element(), chart().querySelector('a')!].map((element) =>
      element.getBoundingClientRect(),
    );
    for (const { top, bottom } of covered) {
      for (const { y } of labels) expect(y < top || y > bottom).toBe(true);
    }
  });

  it('have labels that don’t overlap', async () => {
    const level = (price: number) =>
      ({ kind: 'horizontal', id: `${price}`, color: '#123456', label: 'Support', price }) as const;
    const zone = { kind: 'zone', id: 'zone', color: 'var(--color-gain)', label: 'Demand' } as const;
    // Four levels within 6 cents and a zone around them, so all five labels want nearly the same
    // height.
    await open({
      data: minutes(200),
      externalAnnotations: [
        ...[100, 100.02, 100.04, 100.06].map(level),
        { ...zone, priceLow: 99.9, priceHigh: 100.05 },
      ],
    });
    const labels = (await read()).filter(({ text }) => text.startsWith('AI · '));
    const heights = new Map(labels.map(({ text, y }) => [text, y]));
    expect([...heights.keys()]).toContain('AI · Demand 99.90 – 100.05');
    const sorted = [...heights.values()].sort((a, b) => a - b);
    expect(sorted).toHaveLength(5);
    for (const [index, y] of sorted.entries()) {
      // Neighbours in order of height need at least 13 pixels between them; the first has none
      // above it.
      if (index > 0) expect(y - sorted[index - 1]!).toBeGreaterThanOrEqual(13);
    }
  });
});

describe('live bars', () => {
  it.each(['candle', 'line'] as const)('don’t move the view of a %s chart', async (chartType) => {
    const data = minutes(300);
    const [before, last] = data.slice(-2);
    await open({ data, chartType });
    // Pulls the chart 300 pixels to the right, which pushes the newest bars out of view and makes
    // the view the user's own.
    await userEvent.dragAndDrop(chart(), chart(), {
      sourcePosition: { x: 200, y: 300 },
      targetPosition: { x: 500, y: 300 },
      steps: 5,
    });
    await drawn();
    const visible = onVisibleBarsChange.mock.lastCall![0];
    expect(visible.length).toBeGreaterThan(50);
    expect(visible).not.toContainEqual(last);

    const next = { ...last!, date: new Date().toISOString(), close: 105 };
    // Changes the last bar and adds another in one update.
    await change({ data: [...data.slice(0, -1), { ...last!, close: 102 }, next] });
    // The volume of an earlier bar is corrected.
    const corrected = data.with(-2, { ...before!, volume: 900 });
    await change({ data: [...corrected, next] });
    // The same bars with the same figures as before. Had the view moved, or one of the changed
    // bars been in it, the list would differ.
    expect(onVisibleBarsChange).toHaveBeenLastCalledWith(visible);
  });

  it('all stay in view until there are too many', async () => {
    const data = minutes(300);
    await open({ data: data.slice(0, 2) });
    const countVisible = () => onVisibleBarsChange.mock.lastCall![0].length;
    // Adds one bar at a time, as live data does. A hundred stay below the 160 that
    // `pickVisibleBars` keeps, and they fit at 4 pixels each in a chart 800 wide.
    for (let count = 3; count <= 100; count += 1) await change({ data: data.slice(0, count) });
    expect(countVisible()).toBe(100);
    // Changing the type must not pass for a view chosen by the user, or the 101st bar would not be
    // brought into view.
    await change({ chartType: 'line' });
    await change({ data: data.slice(0, 101) });
    expect(countVisible()).toBe(101);
  });

  it('have their figures shown: the newest, or the one under the pointer', async () => {
    const comparison = {
      ...initialComparison,
      symbol: 'QQQ',
      bars: minutes(200),
      previousClose: 50,
    };
    // Against the previous close of 99, a close of 99.99 is exactly +1.00%. The newest comparison
    // bar closes near 99.88, which against 50 is about +99.76%. Only the newest bar has a volume
    // of 12,345, so the volume tells which bar is shown.
    const data = minutes(200).with(-1, { ...minutes(200).at(-1)!, close: 99.99, volume: 12_345 });
    await open({ data, comparison });
    const readout = () => document.querySelector('p.figure')!.textContent;
    // Outside the 800 by 500 pixels of the chart, so no bar is under the pointer at first.
    await userEvent.hover(document.body, { position: { x: 900, y: 700 } });
    await expect
      .poll(readout)
      .toMatch(/^\+1\.00%O \$.+C \$99\.99V 12,345QQQ \$\d+\.\d\d \(\+(99|10\d)\./);
    await userEvent.hover(chart(), { position: { x: 300, y: 200 } });
    await vi.waitFor(() => expect(readout()).toContain('V 100'));
    expect(onHoverDataChange).toHaveBeenLastCalledWith(
      expect.objectContaining({ volume: 100, comparisonPrice: expect.any(Number) as number }),
    );
    await userEvent.unhover(chart());
    await vi.waitFor(() => expect(readout()).toContain('V 12,345'));
    expect(onHoverDataChange).toHaveBeenLastCalledWith(null);
  });
});
