/** The help center in a real browser: its first opening, and the search at each key. */
import { openBrowser } from '../tests/helpers/browser';
import { startServer } from '../tests/helpers/server';

const OPEN_TARGET_MS = 300;
const KEY_TARGET_MS = 16;
const OPENINGS = 5;

// Both run in the page.
const measureOpening = `new Promise((resolve) => {
  const start = performance.now();
  const observer = new MutationObserver(() => {
    if (!document.querySelector('dialog[open] h1')) return;
    observer.disconnect();
    requestAnimationFrame(() => setTimeout(() => resolve(performance.now() - start)));
  });
  observer.observe(document.body, { subtree: true, childList: true });
  document.querySelector('[aria-label="Help & documentation"]').click();
})`;

/**
 * Text is inserted into whatever has the focus, so the dialog must be open with the focus in its
 * search field; measureOpening has to run first. Keys add up to one growing query, and each is
 * timed on its own: 25 characters give 25 times per opening. Waiting for a frame before each key
 * keeps the work of the previous one out of its time.
 */
const measureKeys = `(async () => {
  const times = [];
  for (const key of 'stop loss with real money') {
    await new Promise(requestAnimationFrame);
    const start = performance.now();
    document.execCommand('insertText', false, key);
    // React renders an input event by the next microtask. Reading a size forces the layout.
    await null;
    document.querySelector('dialog[open] [role=status]').offsetHeight;
    times.push(performance.now() - start);
  }
  return times;
})()`;

function report(name: string, times: number[], targetMs: number): void {
  // The times are strings by now, so the comparison turns them back into numbers; as text, 10.0
  // would come before 9.0.
  const sorted = times.map((time) => time.toFixed(1)).sort((a, b) => Number(a) - Number(b));
  // With 5 openings this is index 2, the middle one. An even count would give the upper of the two
  // middle values.
  const median = sorted[sorted.length >> 1];
  console.log(`${name}: median ${median} ms, slowest ${sorted.at(-1)} ms (target ${targetMs} ms)`);
}

const [server, browser] = await Promise.all([startServer(), openBrowser()]);
try {
  const openings: number[] = [];
  const keys: number[] = [];
  let earlyRequests = 0;
  for (let run = 0; run < OPENINGS; run += 1) {
    // A page opened directly from the browser has its own context, with no cache or sign-in from
    // earlier runs. That makes every opening a first one, and signing in necessary each time.
    const page = await browser.newPage({ viewport: { width: 1440, height: 960 } });
    const requested: string[] = [];
    // Must listen before the navigation, or the requests of the page's loading would be missed.
    page.on('request', (request) => requested.push(request.url()));
    await page.goto(`${server.url}/trading-monitor`);
    await page.getByRole('button', { name: 'Continue with Google' }).click();
    await page.getByRole('heading', { name: 'Trading Monitor' }).waitFor();
    // Counted before the click that opens the help center, so only what the page loads ahead of
    // need is included.
    earlyRequests += requested.filter((url) => url.includes('help-center')).length;
    openings.push(await page.evaluate<number>(measureOpening));
    keys.push(...(await page.evaluate<number[]>(measureKeys)));
    await page.close();
  }
  report('First opening', openings, OPEN_TARGET_MS);
  report('Search, per key', keys, KEY_TARGET_MS);
  console.log(`Requests before the first opening: ${earlyRequests} (target 0)`);
} finally {
  await browser.close();
  await server.stop();
}
