/**
 * The home screen with 100 live symbols while the chart is dragged, in a real browser: frames per
 * second, and rows changed per price.
 */
import { startAppInBrowser } from '../tests/helpers/app-in-browser';
import { openSignedInPage } from '../tests/helpers/signed-in-page';
import { symbols } from './watchlist/symbols';

/**
 * A script inside the page records the gaps between frames and the rows touched by each DOM
 * update, and resolves after the set number of seconds. Meanwhile this process drags the chart
 * with the mouse until that promise settles, then sorts the gaps for the percentiles. Both halves
 * must overlap, since the aim is the frame rate during a drag.
 */
const SECONDS = 10;
const RUNS = 3;

interface Counts {
  /** Milliseconds between two frames. */
  frames: number[];
  /** Rows changed by each update of the list. */
  rows: number[];
}

/** Runs in the page. */
const count = `new Promise((resolve) => {
  const [frames, rows] = [[], []];
  const observer = new MutationObserver((records) => {
    rows.push(new Set(records.map(({ target }) => target.parentElement.closest('li'))).size);
  });
  const list = document.querySelector('main ul');
  observer.observe(list, { subtree: true, childList: true, characterData: true });
  const start = performance.now();
  let last = start;
  requestAnimationFrame(function frame(time) {
    frames.push(time - last);
    last = time;
    if (time - start < ${SECONDS * 1000}) return requestAnimationFrame(frame);
    observer.disconnect();
    resolve({ frames: frames.slice(1), rows });
  });
})`;

const { server, browser, stop } = await startAppInBrowser({ alwaysOpen: true });
try {
  const page = await openSignedInPage(browser, server.url, {
    watchlist: symbols,
    scripts: [`localStorage.trading_watchlist_active_symbol = '${symbols[0]}'`],
  });
  await page.getByText(/^C \$/).waitFor();
  // Until every row has a price.
  await page.waitForTimeout(10_000);

  const chart = (await page.locator('main canvas').first().boundingBox())!;
  const middle = chart.y + chart.height / 2;
  for (let run = 1; run <= RUNS; run += 1) {
    // Not awaited here: counting has to run while the mouse moves.
    const counting = page.evaluate<Counts>(count);
    await page.mouse.move(chart.x + chart.width / 2, middle);
    await page.mouse.down();
    let isOver = false;
    // Lets the loop below notice the end of counting without awaiting it.
    void counting.finally(() => (isOver = true));
    for (let step = 0; !isOver; step += 1) {
      // The pointer swings between 5 % and 95 % of the chart's width, so it stays inside. Step 0
      // is the middle, where the button was pressed, and a full swing takes about 126 moves.
      await page.mouse.move(chart.x + chart.width * (0.5 + 0.45 * Math.sin(step / 20)), middle);
    }
    await page.mouse.up();
    const { frames, rows } = await counting;
    const inOrder = frames.toSorted((first, second) => first - second);
    // Rounds the position down: of 600 sorted gaps, 0.99 picks index 593 and 1 picks index 599,
    // the longest.
    const at = (part: number) =>
      `${inOrder[Math.floor((inOrder.length - 1) * part)]!.toFixed(1)} ms`;
    // A row counts once per update but again in the next one, so the sum can exceed the number of
    // symbols.
    const sum = rows.reduce((total, changed) => total + changed, 0);
    console.log(
      `${(frames.length / SECONDS).toFixed(1)} frames a second; between two frames: middle ${at(0.5)}, ` +
        `99th percentile ${at(0.99)}, longest ${at(1)}`,
    );
    console.log(
      `${Math.round(sum / SECONDS)} rows changed a second, of ${symbols.length} at most ${Math.max(...rows)} at once`,
    );
  }
} finally {
  await stop();
}
