/*
 * Tests the scanner page in a real browser through what the user sees, with only the network and
 * the socket replaced. Each test sets `replies` by path ending, opens the page and then checks its
 * text or the recorded `requests`. The page scans as soon as it mounts, so replies for the first
 * scan must be in place before `open`. Storage, replies and requests are reset before each test,
 * while the page and the stubs are removed afterwards.
 */
import '../../styles.css';
import { flushSync } from 'react-dom';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import type { ApiSocket } from '../../foundation/api';
import { I18nProvider, useI18n } from '../../foundation/i18n';
import { StockScannerPage } from './stock-scanner-page';

/**
 * Vitest moves `vi.mock` above the imports, so the map its factory uses has to be hoisted too.
 */
const socketListeners = vi.hoisted(() => new Map<string, (rows: unknown[]) => void>());
vi.mock(import('../../foundation/api/api-socket'), () => ({
  // The fake `on` stores the listener under its event name, so a test can deliver an event by
  // calling that entry. A second listener for the same event would replace the first.
  createApiSocket: () =>
    ({
      on: socketListeners.set.bind(socketListeners),
      // Empties the map, so a test can't reach a listener of a disconnected page.
      disconnect: () => socketListeners.clear(),
    }) as unknown as ApiSocket,
}));

/** A row without any optional figures. */
const bareRow = (symbol: string, fields: object = {}) => ({
  symbol,
  name: `${symbol} Inc.`,
  sector: 'N/A',
  price: 10,
  opportunityScore: 50,
  signal: 'NEUTRAL',
  alertLevel: 'LOW',
  change: null,
  changePercent: null,
  volumeRatio: null,
  indicators: {
    rsi: null,
    momentum: null,
    macd: { histogram: null },
    bollinger: { percentB: null },
  },
  ...fields,
});
/**
 * AAA is bullish and has a price change; BBB lacks every optional figure. Many expected counts
 * below, such as '1/2 results', rest on this pair.
 */
const rows = [
  bareRow('AAA', { signal: 'BUY', opportunityScore: 80, change: 1, changePercent: 2 }),
  bareRow('BBB'),
];
const scanOf = (data: unknown[], fields: object = {}) => ({
  success: true,
  data,
  warnings: [],
  ...fields,
});
/**
 * One line serves as both theme label and headline, so a test can find the story by that text.
 */
const storyOf = (line: string) => ({
  success: true,
  story: { regime: 'earnings', themeLabel: line, headline: [line], narrative: [], confidence: 70 },
  watch: [],
  risks: [],
  catalysts: [],
  calendar: [],
  writtenFor: { indexChange: null, changes: {} },
});
/**
 * Holds three usable prices (support 9, entry 10, stop 9.5) and two null ones, and the same
 * evidence twice in different spelling. The AI Read test counts both.
 */
const analysis = {
  headline: 'Buyers are in charge',
  bias: 'long',
  confidence: 70,
  confidenceLabel: 'high',
  marketContext: { summary: '', factors: ['Strong tape'] },
  momentum: { evidence: ['strong TAPE '] },
  risk: { summary: '' },
  keyLevels: [
    { kind: 'support', price: 9 },
    { kind: 'pivot', price: null },
  ],
  tradeIdea: { side: 'long', entry: 10, stop: 9.5, target: null, rr: null, timeFrame: 'swing' },
};
/**
 * A stream with a single event; the blank line at the end is what completes a server-sent event.
 */
const streamOf = (event: object) =>
  new Response(`data: ${JSON.stringify(event)}\n\n`, {
    headers: { 'Content-Type': 'text/event-stream' },
  });

/** The server's replies by the end of the path. Other requests fail. */
let replies: Record<string, unknown>;
/**
 * Filled in the order of the calls, including those that fail.
 */
let requests: { url: URL; body: unknown }[];
let root: Root;

beforeEach(() => {
  localStorage.clear();
  replies = { '/scan': scanOf(rows) };
  requests = [];
  vi.spyOn(console, 'error').mockReturnValue();
  vi.stubGlobal('fetch', async (address: string, { body }: { body?: string }) => {
    const url = new URL(address, location.href);
    requests.push({ url, body: body && (JSON.parse(body) as unknown) });
    // The first entry whose key ends the path wins. Awaiting it lets a test supply a promise and
    // so hold a request open. An undefined reply becomes a 500, and a ready `Response` is passed
    // on as it is, so its body can serve only one request.
    const reply = await Object.entries(replies).find(([end]) => url.pathname.endsWith(end))?.[1];
    if (reply instanceof Response) return reply;
    return Response.json(reply ?? { error: 'The source is down' }, { status: reply ? 200 : 500 });
  });
});
afterEach(() => {
  // Unmounts while `fetch` is still stubbed, so the page's cleanup can't reach the network.
  root.unmount();
  document.body.replaceChildren();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

/**
 * Sits inside the provider because `useI18n` supplies the setter; it lets a test change the
 * language while the page is open.
 */
function ToHebrew() {
  const { setLanguage } = useI18n();
  return <button onClick={() => setLanguage('he')}>Hebrew</button>;
}

function open() {
  root = createRoot(document.body.appendChild(document.createElement('div')));
  // Renders synchronously, so the page is in the document when `open` returns.
  flushSync(() =>
    root.render(
      <I18nProvider>
        <ToHebrew />
        <StockScannerPage />
      </I18nProvider>,
    ),
  );
}

/**
 * The exact name keeps 'Scan' from also matching 'Re-scan'. Of several equal buttons the first is
 * used, which for 'Watchlist' is the one that adds AAA.
 */
const click = (name: string) => page.getByRole('button', { name, exact: true }).first().click();
/**
 * Retries until the text is visible. `pageText` reads only once, so checks with it should follow a
 * `see` that waits for the page to settle.
 */
const see = (text: string | RegExp) => expect.element(page.getByText(text).first()).toBeVisible();
const requestsTo = (end: string) => requests.filter(({ url }) => url.pathname.endsWith(end));
const openRow = (symbol: string) => page.getByRole('grid').getByText(`${symbol} Inc.`).click();
const pageText = () => document.body.textContent;

async function openGrid() {
  open();
  await click('Continue to Scanner');
  await expect.element(page.getByRole('grid')).toBeVisible();
}

describe("Today's Market", () => {
  it.each([1, 200])(
    'summarizes %i minimal rows by rules when all other sources fail',
    async (count) => {
      replies['/scan'] = scanOf(Array.from({ length: count }, (_, index) => bareRow(`S${index}`)));
      open();
      // The story has no reply here, so its request fails and the rule-based summary must take
      // over.
      await expect.poll(() => requestsTo('/market-story')).toHaveLength(1);
      await see('Rule-based');
      await see(`Scanner sample (${count})`);
      expect(page.getByText('Waiting for ETF data').all()).toHaveLength(7);
      await see(/Not available right now: Market Indices, Market breadth/);
      expect(pageText()).not.toMatch(/NaN|undefined|source is down/);
    },
  );

  it('requests no story without rows', async () => {
    replies['/scan'] = scanOf([]);
    open();
    await see('No validated scanner rows yet');
    expect(requestsTo('/market-story')).toEqual([]);
  });

  it('shows a failed scan, and stops loading', async () => {
    // An undefined reply makes the stub answer with status 500 and 'The source is down'.
    replies['/scan'] = undefined;
    open();
    await see('The source is down');
    await see('No market data');
    expect(pageText()).not.toMatch(/is loading|Market Confidence/);
  });

  it('shows the overview, and keeps the story when a refresh fails', async () => {
    replies['/market-story'] = storyOf('Earnings lead');
    replies['/realtime-news-feed'] = {
      items: [{ itemUid: '1', title: 'Fed holds', publishedAtUtc: '2026-03-05T14:35:00Z' }],
    };
    // The label 'constructor' is also an inherited property of plain objects, so a careless
    // translation lookup would find a function instead of a text. The Hebrew check at the end
    // covers this.
    replies['/overview'] = {
      success: true,
      macro: [{ label: 'US 10Y', format: 'yield', value: 4.2, change: 0.123, changePct: 3 }],
      sectors: [
        { symbol: 'XLE', label: 'constructor', changePct: 2 },
        { symbol: 'XLK', label: 'Technology', changePct: 1, change5dPct: -3 },
      ],
    };
    open();
    await see('Earnings lead');
    // A yield change of 0.123 percentage points is 12.3 basis points.
    await see('+12.3 bps');
    // 14:35 UTC is 9:35 in New York, as daylight saving time hasn't begun on this date.
    await see(/9:35.AM ET/);
    await click('5D');
    // The order follows the chosen period. Over five days Technology has -3, while the other
    // sector has no figure and so comes last with a dash.
    expect(pageText()).toContain('TechnologyXLK-3.00%constructorXLE—');

    replies['/market-story'] = undefined;
    await click('Refresh');
    // The second request carries the forced refresh. BBB is scanned but has no change, so it
    // counts among the 2 rows and is missing from the movers.
    await expect
      .poll(() => requestsTo('/market-story')[1]?.body)
      .toMatchObject({
        forceRefresh: true,
        context: { scannedCount: 2, topMovers: [{ symbol: 'AAA', changePct: 2 }] },
      });
    await see('AI-written');
    await see('Earnings lead');

    await click('Hebrew');
    await see('ראלי רחב');
    await see('constructor');
  });

  it('scans again once when the market has opened since the last scan', async () => {
    // This is 4:00 PM in New York, the close of the day before. The overview is priced at 9:31 AM
    // on the next day, just after the open, which triggers a forced scan. That scan returns the
    // same old times, so the test also shows that the page doesn't keep repeating it.
    const timestamp = '2026-03-04T21:00:00Z';
    replies['/scan'] = scanOf(rows.map((row) => ({ ...row, timestamp })));
    replies['/overview'] = { success: true, pricedAt: '2026-03-05T14:31:00Z' };
    open();
    await expect.poll(() => requestsTo('/scan')).toHaveLength(2);
    await see(/Wed, Mar 4, 4:00.PM ET/);
    const refreshes = requestsTo('/scan').map(({ url }) => url.searchParams.get('forceRefresh'));
    expect(refreshes).toEqual(['false', 'true']);
  });

  it('dates the story, and marks it when its figures have turned', async () => {
    // The index is now at -1.5, but the story was written for 1.2. For the rows, AAA went from 8
    // to 2 and BBB has no current change to compare, so just one of the two items is marked.
    const index = { label: 'S&P 500', value: 5000, changePct: -1.5 };
    replies['/overview'] = { success: true, pricedAt: '2026-03-05T19:00:00Z', indices: [index] };
    replies['/market-story'] = {
      ...storyOf('Stocks rally'),
      generatedAt: '2026-03-05T15:00:00Z',
      writtenFor: { indexChange: 1.2, changes: { AAA: 8, BBB: 1 } },
      watch: ['AAA', 'BBB'].map((symbol) => ({ symbol, insight: 'Leads', severity: 'positive' })),
    };
    open();
    await see('Stocks rally');
    await see(/Thu, Mar 5, 10:00.AM ET/);
    await see('The market has turned since');
    expect(page.getByText('The price has turned since.').all()).toHaveLength(1);
    // 2:00 PM is the time of the overview's prices, which must not pass for the time of the story.
    expect(pageText()).not.toMatch(/2:00.PM ET/);
  });

  it('ignores a late story in the previous language', async () => {
    let finishStory = (_story: object) => {};
    // The promise stays open until `finishStory` is called, which puts the answer after the change
    // of language.
    replies['/market-story'] = new Promise((resolve) => (finishStory = resolve));
    open();
    await see('AI researching');
    await click('Hebrew');
    finishStory(storyOf('Earnings lead'));
    await see('מבוסס כללים');
    expect(pageText()).not.toContain('Earnings lead');
  });
});

describe('scanner', () => {
  it('scans with the valid stored criteria, and again only on request', async () => {
    // The price and the volume ratio are usable and must reach the query. `sortBy` and `symbols`
    // have the wrong type, so the defaults replace them.
    localStorage.setItem(
      'stock_scanner_settings',
      '{"minPrice":7,"sortBy":{},"symbols":3,"minVolumeRatio":2}',
    );
    // Broken JSON in storage must not stop the page from opening.
    localStorage.setItem('stock_scanner_dismissed_alerts', '{"a');
    await openGrid();
    await click('Large Cap');
    await click('Re-scan');
    // Waits for the second scan to end. The list of exactly two searches then proves that choosing
    // 'Large Cap' didn't scan by itself.
    await expect.element(page.getByRole('button', { name: 'Scan', exact: true })).toBeEnabled();
    const rest =
      'maxPrice=10000&minVolumeRatio=2&sortBy=opportunityScore&limit=20&includeExtended=false';
    expect(requestsTo('/scan').map(({ url }) => url.search)).toEqual([
      `?minCap=10000000000&minPrice=7&${rest}&forceRefresh=false`,
      `?minCap=50000000000&minPrice=50&${rest}&forceRefresh=true`,
    ]);
    expect(localStorage.getItem('stock_scanner_settings')).toContain('"minPrice":50');
  });

  it('says what an incomplete scan lacks', async () => {
    const warnings = ['Price histories unavailable (20): Yahoo Finance failed with HTTP 500.'];
    replies['/scan'] = scanOf(rows, { warnings });
    await openGrid();
    await see(/price histories \(20\)/);
  });

  it('filters the grid, and shows dashes for missing figures', async () => {
    await openGrid();
    expect(pageText()).toContain('BBBBBB Inc.$10.00—————50Neutral');
    // JavaScript compares null as 0, so a missing RSI could pass for a very low one.
    expect(pageText()).not.toContain('Oversold');
    await click('bullish');
    await see('1/2 results');
    // Both rows have a LOW alert level, so none remain. '2 active' then clears both filters at
    // once.
    await click('Alerts only');
    await see('No results match the quick filters.');
    await click('2 active');
    await see('2/2 results');
  });

  it('shows the original time of stale rows', async () => {
    // Built in local time because the scan time is shown in the browser's zone, so 11:15 holds
    // wherever the test runs. Prices are shown in New York time instead.
    const timestamp = new Date(2020, 2, 5, 11, 15).toISOString();
    const priced = rows.map((row) => ({ ...row, timestamp: '2020-03-04T21:00:01Z' }));
    // The reason comes from the last warning, so 'First' must not appear in the alert.
    replies['/scan'] = scanOf(priced, {
      timestamp,
      cache: { stale: true },
      warnings: ['First', 'Refresh failed: Yahoo Finance failed with HTTP 503.'],
    });
    await openGrid();
    await expect
      .element(page.getByRole('alert'))
      .toHaveTextContent(/^Yahoo Finance doesn't answer.*results of the last scan/);
    expect(pageText()).toMatch(/prices of Wed, Mar 4, 4:00\sPM ET.*Mar 5, 11:15/);

    replies['/scan'] = scanOf(priced, {
      timestamp,
      cache: { stale: true },
      warnings: ['Fresh scanner refresh was rate-limited; showing cached scanner results.'],
    });
    await click('Large Cap');
    await click('Re-scan');
    await expect
      .element(page.getByRole('alert'))
      .toHaveTextContent(/^Market data is rate limiting/);

    // The reply is newer but empty and rate-limited. The old rows must stay, along with their
    // original times.
    replies['/scan'] = scanOf([], {
      timestamp: new Date().toISOString(),
      warnings: ['YFRateLimitError'],
    });
    await click('Momentum');
    await click('Re-scan');
    await see('Market data is rate limiting');
    await see('Re-scan');
    expect(pageText()).toMatch(/prices of Wed, Mar 4, 4:00\sPM ET.*Mar 5, 11:15/);

    replies['/scan'] = undefined;
    await click('Re-scan');
    await see('The source is down');
    await see('2/2 results');
    // The reason is in `details` here instead of `error`. Changing the language starts the scan
    // that uses up this reply.
    replies['/scan'] = Response.json(
      { details: "Yahoo Finance can't be reached" },
      { status: 500 },
    );
    await click('Hebrew');
    await see('Yahoo Finance לא עונה');
  });

  it('plays a sound for new alerts, but not for dismissed symbols', async () => {
    // Replaces real playback and counts it; `play` returns a promise, so the stub does too.
    const play = vi.spyOn(HTMLMediaElement.prototype, 'play').mockResolvedValue();
    const announce = (symbol: string) =>
      socketListeners.get('scanner-new-alerts')!([bareRow(symbol, { alertLevel: 'HIGH' })]);
    await openGrid();
    announce('CCC');
    await click('Dismiss CCC');
    // Opening the page anew creates a new store, so the dismissal of CCC has to come from storage.
    // The two sounds are for the first CCC and for DDD.
    root.unmount();
    await openGrid();
    announce('CCC');
    announce('DDD');
    await see('DDD');
    expect(pageText()).not.toContain('CCC');
    expect(play).toHaveBeenCalledTimes(2);
  });

  it('reports a symbol as added only if it was saved', async () => {
    await openGrid();
    // Simulates full storage. Restoring it below lets the same button succeed, and a third click
    // finds the symbol already listed.
    const setItem = vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
      throw new Error('Full');
    });
    await click('Watchlist');
    await see('AAA could not be saved to your watchlist');
    setItem.mockRestore();
    await click('Watchlist');
    await see('AAA added to watchlist');
    await click('Watchlist');
    await see('AAA is already in your watchlist');
    expect(localStorage.getItem('trading_watchlist_active_symbol')).toBe('AAA');
  });
});

describe('detail window', () => {
  it('loads the detail once, and links only http addresses', async () => {
    const news = [
      { title: 'Plain', link: 'javascript:alert(1)' },
      { title: 'Linked', link: 'https://example.com/' },
    ];
    replies['/detail/AAA'] = { success: true, data: bareRow('AAA', { news }) };
    await openGrid();
    // The second visit must show the merged detail without another request. The unsafe link
    // appears as plain text on both visits.
    for (let visit = 0; visit < 2; visit += 1) {
      await openRow('AAA');
      await see('Plain');
      await see('Unable to load price action.');
      expect(
        page
          .getByRole('link')
          .elements()
          .map((link) => link.textContent),
      ).toEqual(['Linked']);
      expect(pageText()).not.toMatch(/NaN|undefined|Summary/);
      await userEvent.keyboard('{Escape}');
    }
    expect(requestsTo('/detail/AAA')).toHaveLength(1);
  });

  it('stays closed when a later scan returns the symbol of a dismissed alert', async () => {
    await openGrid();
    socketListeners.get('scanner-alerts-snapshot')!([bareRow('CCC', { alertLevel: 'HIGH' })]);
    await page.getByText('CCC').click();
    await click('Dismiss');
    // CCC returns as an ordinary row. The window must stay closed, since the selection was cleared
    // when the alert disappeared.
    replies['/scan'] = scanOf([bareRow('CCC')]);
    await click('Scan');
    await see('1/1 results');
    expect(page.getByRole('dialog').query()).toBeNull();
  });

  it("never uses another symbol's bars for an AI Read, and shows a failed refresh", async () => {
    const bar = { date: '2026-03-05T14:30:00Z', open: 9, high: 11, low: 9, close: 10 };
    replies['/scan'] = scanOf([bareRow('EEE'), bareRow('FFF')]);
    replies['/ohlc-data/EEE'] = { success: true, data: [bar, bar] };
    // Never settles, so FFF has no bars when its analysis is requested. Bars left over from EEE
    // would show up in the request's context.
    replies['/ohlc-data/FFF'] = new Promise(() => {});
    await openGrid();
    await openRow('EEE');
    await see('Failed to load extended market data');
    // EEE's bars must have arrived before the window closes, or there would be nothing to mix up.
    await expect.element(page.getByText('Loading chart...')).not.toBeInTheDocument();
    await click('Close (Esc)');

    replies['/analyze-stock'] = streamOf({ type: 'done', analysis });
    await openRow('FFF');
    await click('Analyze');
    await see('3 AI levels');
    // 'Strong tape' and 'strong TAPE ' differ only in case and a trailing space, so they are shown
    // once.
    expect(pageText().match(/strong tape/gi)).toHaveLength(1);
    expect(requestsTo('/analyze-stock')[0]?.body).toMatchObject({
      symbol: 'FFF',
      context: {
        chart: { recentBars: [], latestBar: null },
        scannerSignal: { triggers: { rsi: null, rsiState: null, volumeRatio: null } },
      },
    });

    replies['/analyze-stock'] = streamOf({ type: 'error', message: 'Agent is rate limited' });
    await click('Refresh');
    await see('Agent is rate limited');
    await see('Buyers are in charge');

    await click('Close (Esc)');
    await openRow('FFF');
    await see('Buyers are in charge');
    await click('Close (Esc)');
    // Moves the clock 301 seconds ahead. The read was still there on reopening just before, but
    // now it has expired and the invitation to analyze returns.
    vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 301_000);
    await openRow('FFF');
    await see('explain why this stock is moving');
  });
});
