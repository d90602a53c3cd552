import '../../styles.css';
import { createRoot, type Root } from 'react-dom/client';
import { Link, MemoryRouter, Route, Routes } from 'react-router';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { I18nProvider } from '../../foundation/i18n';
import { readStored, readStoredText, writeStoredText } from '../../foundation/store';
import { AiResearchPage } from './ai-research-page';

const PREFERENCES_KEY = 'qelt_research_preferences';
const RECENT_KEY = 'qelt_research_recent_tickers';
const AGENT_KEY = 'strategy_ai_authoring_provider';

/** A request that is pending until the test replies. */
interface Call {
  url: string;
  body: unknown;
  reply: (response: Response) => void;
}

let root: Root;
let calls: Call[];
/** The page's delayed agent runs, started by the test. */
let delayedSteps: Map<number, { step: () => void; delayMs: number }>;

beforeEach(() => {
  localStorage.clear();
  calls = [];
  delayedSteps = new Map();
  vi.spyOn(console, 'error').mockReturnValue();
  vi.stubGlobal('fetch', (url: string, { body }: { body?: string }) => {
    return new Promise((reply) => calls.push({ url, body: body && JSON.parse(body), reply }));
  });
  const [realSet, realClear] = [setTimeout, clearTimeout];
  let lastId = 0;
  vi.stubGlobal('setTimeout', (step: () => void, delayMs: number) => {
    if (![2_000, 3_000, 30_000].includes(delayMs)) return realSet(step, delayMs);
    delayedSteps.set(--lastId, { step, delayMs });
    return lastId;
  });
  vi.stubGlobal('clearTimeout', (id: number) => delayedSteps.delete(id) || realClear(id));
  root = createRoot(document.body.appendChild(document.createElement('div')));
});

afterEach(() => {
  root.unmount();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

function open(address: string) {
  root.render(
    <I18nProvider>
      <MemoryRouter initialEntries={[address]}>
        <Link to="/ai-research">Navigation</Link>
        <Routes>
          <Route path="/ai-research" element={<AiResearchPage />} />
          <Route path="/ai-research/:symbol" element={<AiResearchPage />} />
        </Routes>
      </MemoryRouter>
    </I18nProvider>,
  );
}

const callsTo = (path: string) => calls.filter(({ url }) => url.includes(path));
const click = (name: string) => page.getByRole('button', { name, exact: true }).click();
const showTab = (name: string) => page.getByRole('tab', { name }).click();
const sees = (text: string) => expect.poll(() => document.body.textContent).toContain(text);

/** Replies to the pending requests to a path, and returns the body of the last one. */
async function reply(path: string, answer: object | string, status = 200): Promise<unknown> {
  await expect.poll(() => callsTo(path)).not.toEqual([]);
  const answered = callsTo(path);
  calls = calls.filter((call) => !answered.includes(call));
  const text = typeof answer === 'string' ? answer : JSON.stringify(answer);
  for (const call of answered) call.reply(new Response(text, { status }));
  return answered.at(-1)!.body;
}

async function search(text: string) {
  await page.getByLabelText('Ticker').fill(text);
  await userEvent.keyboard('{Enter}');
}

async function select(symbol: string) {
  await search(symbol.toLowerCase());
  await expect.element(page.getByRole('heading', { name: symbol, exact: true })).toBeVisible();
}

function runDelayedSteps(...delaysMs: number[]) {
  for (const [id, { step, delayMs }] of delayedSteps) {
    if (!delaysMs.includes(delayMs)) continue;
    delayedSteps.delete(id);
    step();
  }
}

const barsAt = (close: number) => ({
  data: [{ date: '2025-03-07T15:00:00.000Z', open: 100, high: 300, low: 1, close, volume: 1500 }],
});

const snapshotOf = (name: string) => ({
  company: { name, exchanges: [] },
  market: { snapshot: {} },
  fundamentals: null,
  earnings: {},
  filings: [],
  cache: {},
  warnings: [],
});

const endOfJob = (briefingMarkdown: string, citations: object[] = [], extra = {}) => {
  const result = { id: 'new', briefingMarkdown, citations, ...extra };
  const job = { status: 'completed', result };
  return `event: end\ndata: ${JSON.stringify({ job })}\n\n`;
};

it("shows the SEC's figures and the description while the market's figures are loading", async () => {
  open('/ai-research/AA');
  const fundamentals = { latestQuarter: { periodEnd: null }, balanceSheet: { periodEnd: null } };
  await reply('/sec-snapshot', { ...snapshotOf('Alcoa'), fundamentals });
  await sees('About Alcoa');
  await reply('/company-description', { success: true, description: 'Makes aluminum.' });
  await sees('Makes aluminum.');
  expect(callsTo('/snapshot')).toHaveLength(1);
});

it('ignores late replies for previously selected symbols', async () => {
  const symbols = ['AA', 'BB', 'CC', 'DD', 'EE'];
  open('/ai-research');
  for (const symbol of symbols) await select(symbol);
  await reply('fundamentals/EE', { success: true, beta: 1 });
  await showTab('Analyst Targets');
  await click('Refresh');

  for (const [index, symbol] of symbols.toReversed().entries()) {
    await reply(`historical-bars/${symbol}`, barsAt(110 + index));
    await reply(`${symbol}/snapshot`, snapshotOf(`${symbol} Inc.`));
    await reply(`fundamentals/${symbol}`, { success: true, beta: 7 + index });
  }
  await showTab('Fundamentals');
  await sees('Last$110.00Change+10.00 (+10.00%)Volume1.5K');
  await sees('EE Inc.');
  await sees('Beta7.00');
  expect(document.body.textContent).not.toMatch(/Loading|NaN|undefined/);
  expect(callsTo('company-description').map(({ url }) => url)).toEqual([
    expect.stringContaining('/EE?companyName=EE+Inc.'),
  ]);

  runDelayedSteps(2_000, 3_000);
  await expect.poll(() => callsTo('/jobs')).toHaveLength(1);
  expect(await reply('/jobs', { job: { id: '1' } })).toMatchObject({
    symbol: 'EE',
    context: { symbolSnapshot: { lastPrice: 110 }, companyProfile: { name: 'EE Inc.' } },
  });
  expect(callsTo('news-catalyst')).toMatchObject([{ body: { symbol: 'EE' } }]);
});

it('starts the briefing once three loads have finished, and lists missing data', async () => {
  open('/ai-research/AA');
  await showTab('AI Brief');
  runDelayedSteps(2_000);
  await reply('historical-bars', barsAt(200));
  await reply('/snapshot', { error: 'SEC down' }, 500);
  await sees('Last$200.00');
  expect(callsTo('/jobs')).toEqual([]);
  await reply('research-fundamentals', { success: true, beta: 1 });
  const missingData = ['SEC figures and filings'];
  expect(await reply('/jobs', { job: { id: '1' } })).toMatchObject({ context: { missingData } });
  await reply('stream/1', endOfJob('About AA', [], { missingData, language: 'he' }));
  await sees('Written without SEC figures and filings.');
  // Latin text in a Hebrew briefing is wrapped in isolate characters.
  await sees('\u2066About AA\u2069');
  await expect.element(page.getByRole('article')).toHaveAttribute('dir', 'rtl');

  // The maximum delay passes, but a briefing already exists.
  runDelayedSteps(30_000);
  await select('BB');
  runDelayedSteps(30_000);
  expect(await reply('/jobs', { job: { id: '2' } })).toMatchObject({
    symbol: 'BB',
    context: { missingData: [{}, {}, {}].map(() => expect.any(String) as string) },
  });
});

it("ignores late replies to the previous symbol's job and saved briefing", async () => {
  open('/ai-research/aa');
  await showTab('AI Brief');
  await click('Generate Briefing');
  await click('History');
  await reply('history/AA', { items: [{ id: 'old', wordCount: 12 }] });
  await page.getByText('12 words').click();
  await select('BB');
  await reply('/jobs', { job: { id: 'of-aa' } });
  await reply('AA/old', { briefingMarkdown: 'About AA', language: 'he' });

  await showTab('AI Brief');
  await click('Generate Briefing');
  expect(await reply('/jobs', { job: { id: 'of-bb' } })).toMatchObject({ language: 'en' });
  await reply('stream/of-bb', endOfJob('About BB'));
  await sees('About BB');
  expect(callsTo('stream/of-aa')).toEqual([]);
});

it('a new briefing doesn’t take the place of a saved one that was opened meanwhile', async () => {
  open('/ai-research/AA');
  await showTab('AI Brief');
  await click('Generate Briefing');
  await reply('/jobs', { job: { id: '1' } });
  await click('History');
  await reply('history/AA', { items: [{ id: 'old', wordCount: 12 }] });
  await page.getByText('12 words').click();
  await reply('AA/old', { briefingMarkdown: 'Of last week' });
  await sees('Of last week');
  await expect.element(page.getByRole('button', { name: 'Generating…' })).toBeDisabled();
  await reply('stream/1', endOfJob('Of today'));
  await expect.element(page.getByRole('button', { name: 'Regenerate' })).toBeEnabled();
  await sees('Of last week');
  await sees('The new briefing is finished.');
});

it('renders no HTML or script links, and keeps the briefing when a stream breaks off', async () => {
  open('/ai-research/AA');
  await showTab('AI Brief');
  await click('Generate Briefing');
  await reply('/jobs', { job: { id: '1' } });
  const text = '<img src=x> [bad](javascript:alert(1)) **up** [good](https://example.com/a)';
  await reply('stream/1', endOfJob(text, [{ title: 'Trap', url: 'javascript:alert(1)' }]));
  await sees('<img src=x> [bad](javascript:alert(1)) up goodSources (1)source Trap');
  const links = page.getByRole('tabpanel').element().querySelectorAll('a, img');
  expect([...links].map((link) => link.getAttribute('href'))).toEqual(['https://example.com/a']);

  await click('Regenerate');
  await reply('/jobs', { job: { id: '2' } });
  await reply('stream/2', 'event: update\ndata: {"job":{"phase":"running_ai"}}\n\n');
  await sees('Stream connection lost. Please retry.<img src=x>');
  await expect.element(page.getByRole('button', { name: 'Regenerate' })).toBeEnabled();
});

it('opens a saved Hebrew briefing without changing the stored language', async () => {
  open('/ai-research/AA');
  await showTab('AI Brief');
  await click('History');
  await reply('history/AA', { items: [{ id: 'old', wordCount: 12 }] });
  await page.getByText('12 words').click();
  await reply('AA/old', { briefingMarkdown: 'תדריך', language: 'he', customText: 'margins' });
  await expect.element(page.getByRole('article')).toHaveAttribute('dir', 'rtl');
  await expect.element(page.getByLabelText('Custom Focus')).toHaveValue('margins');
  expect(readStored(PREFERENCES_KEY)).toBeNull();
});

it("shows the server's error message for each source, and loads them again", async () => {
  open('/ai-research/AA');
  await reply('historical-bars', { error: 'Feed down' }, 502);
  await reply('/snapshot', { error: 'SEC down' }, 500);
  await reply('research-fundamentals', { error: 'Rate limited' }, 429);
  runDelayedSteps(2_000, 3_000);
  await reply('/jobs', { error: 'No agent' }, 500);
  await reply('news-catalyst', { error: 'No news', details: 'Not signed in' }, 500);
  await sees('Feed downLast—Change—Volume—Prev Close—');
  for (const [tab, text] of [
    ['AI Brief', 'No agent'],
    ['News', 'Not signed in'],
    ['Fundamentals', 'SEC down'],
    ['Earnings', 'SEC down'],
    ['Analyst Targets', 'Rate limitedNo analyst target data available for AA.'],
  ] as const) {
    await showTab(tab);
    await sees(text);
  }
  await click('Retry');
  await reply('historical-bars', barsAt(110));
  await sees('Last$110.00');
});

it("shows the SEC's error instead of an empty list", async () => {
  open('/ai-research/AA');
  const warnings = ['SEC data unavailable: HTTP 403 from the SEC'];
  await reply('/snapshot', { ...snapshotOf('AA'), cache: { sec: null }, warnings });
  for (const tab of ['Earnings', 'Filings']) {
    await showTab(tab);
    await sees('HTTP 403 from the SEC');
    expect(document.body.textContent).not.toContain('found.');
  }
});

it('shows analyst targets relative to the price, and rating actions as text', async () => {
  open('/ai-research/AA');
  await reply('historical-bars', barsAt(200));
  await reply('research-fundamentals', {
    success: true,
    analystRating: 'strong_buy',
    analystTargetLow: 180,
    analystTargetMean: 250,
    analystTargetHigh: 320,
    ratingBreakdown: { strongBuy: 0, buy: 12, hold: 5, sell: null },
    recentRatings: [
      { firm: 'A', action: 'main', currentPriceTarget: 250, priorPriceTarget: 250 },
      { firm: 'B', action: 'init', currentPriceTarget: 260, priorPriceTarget: 240 },
      { firm: 'C', action: 'DOWN', toGrade: 'Sell', fromGrade: 'Buy' },
    ],
  });
  await showTab('Analyst Targets');
  await sees('Strong BuyRating BreakdownBuy 12Hold 5');
  await sees('$180.00-10.0% from currentMean Target$250.00+25.0% upside');
  await sees('AMaintained$250—BInitiated$260 (was $240)—CDowngradeSell (from Buy)—');
  expect(parseFloat(page.getByTitle('Current').element().style.left)).toBeCloseTo(17.6, 1);
});

it('hides targets that count in the shares before a split, and fetches them again', async () => {
  const old = { success: true, price: 200, analystTargetMean: 250 };
  open('/ai-research/AA');
  await reply('research-fundamentals', old);
  await reply('historical-bars', barsAt(20));
  await reply('research-fundamentals/AA?forceRefresh=true', old);
  await showTab('Analyst Targets');
  await sees('they belong to a price of $200.00');
  await click('Refresh');
  await reply('research-fundamentals', { success: true, price: 20, analystTargetMean: 25 });
  await sees('Mean Target$25.00+25.0% upside');
});

it('dates stored valuation figures, whatever else is missing', async () => {
  open('/ai-research/AA');
  await reply('/snapshot', { ...snapshotOf('Alcoa'), warnings: ['No bars'] });
  await reply('research-fundamentals', {
    success: true,
    trailingPe: 31,
    fetchedAt: '2025-03-07T15:00:00.000Z',
    warning: 'Yahoo is down',
    cache: { fromCache: true, isStale: true },
  });
  await showTab('Fundamentals');
  await sees('Trailing P/E31.00');
  await sees('No bars · Valuation figures of Mar 07, 2025: Yahoo is down');
});

it('recovers from invalid preferences, and stores the selected news agent', async () => {
  writeStoredText(PREFERENCES_KEY, '{"language":7,"provider":"claude","newsProvider":[]}');
  writeStoredText(AGENT_KEY, 'gemini');
  open('/ai-research/AA');
  await showTab('News');
  await click('Claude');
  await sees('About AA');
  const preferences = { language: 'en', provider: 'gemini', newsProvider: 'claude' };
  expect([readStored(PREFERENCES_KEY), readStoredText(AGENT_KEY)]).toEqual([preferences, 'claude']);
  runDelayedSteps(2_000, 3_000);
  expect(await reply('news-catalyst', {}, 500)).toMatchObject({ provider: 'claude' });
});

it('keeps eight recent tickers, and the current symbol when the URL has none', async () => {
  writeStoredText(RECENT_KEY, JSON.stringify([null, { a: 1 }, ...'ABCDEFGHIJ']));
  open('/ai-research');
  await click('C');
  await select('BRK.B');
  for (const refused of ['A1', '..']) await search(refused);
  await page.getByRole('link', { name: 'Navigation' }).click();
  await select('BRK.B');
  expect(readStored(RECENT_KEY)).toEqual(['BRK.B', ...'CABDEFG']);
  expect(callsTo('BRK.B/snapshot')).toHaveLength(1);
});
