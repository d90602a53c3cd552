/**
 * The copilot panel beside 100 live symbols, in a real browser: how long a full chat takes to open,
 * what quotes re-render, and how smoothly a long answer streams.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text as readAll } from 'node:stream/consumers';
import { setTimeout as wait } from 'node:timers/promises';
import { startAppInBrowser } from '../tests/helpers/app-in-browser';
import { openSignedInPage } from '../tests/helpers/signed-in-page';
import { symbols } from './watchlist/symbols';

const PIECES = 2_000;
/**
 * At this pace, 2,000 pieces stream for about 20 seconds.
 */
const PIECE_INTERVAL_MS = 10;

/** Ten characters that contain their number. Every 200 of them form a paragraph or a list item. */
function writePiece(index: number): string {
  // Four digits are enough for 2,000 pieces, and the page's script finds the newest piece by
  // looking for exactly four digits after the last number sign.
  const mark = `#${String(index).padStart(4, '0')}`;
  // Index 19 ends a paragraph and opens a list item, index 39 ends that item with a blank line,
  // and so on in turn. Each ending has five characters, as has the mark, so these pieces are as
  // long as the others.
  if (index % 20 === 19) return index % 40 === 19 ? `${mark}.\n\n- ` : `${mark} up\n\n`;
  return index % 5 === 0 ? `*${mark}*,  ` : `${mark} and `;
}

/**
 * Holds the sending time of each piece at the piece's own index. The page's times can be
 * subtracted from these because the browser runs on the same computer and both use the wall clock.
 */
const sentAt: number[] = [];
const agent = createServer((request, reply) => {
  const send = (event: object) => reply.write(`data: ${JSON.stringify(event)}\n\n`);
  // The request is read to its end, but its content has no influence on the answer.
  void readAll(request).then(async () => {
    reply.setHeader('Content-Type', 'text/event-stream');
    const pieces = Array.from({ length: PIECES }, (_, index) => writePiece(index));
    const start = Date.now();
    for (const [index, content] of pieces.entries()) {
      // Each piece is due at a time counted from the start, not from the previous piece, so late
      // timers don't add up. Piece 100 is due after 1,000 ms; if that has passed already, the wait
      // is 0 and the stream catches up.
      await wait(Math.max(0, start + index * PIECE_INTERVAL_MS - Date.now()));
      // Noted before the write, so that the delay measured later includes the write itself.
      sentAt.push(Date.now());
      send({ type: 'assistant_delta', content });
    }
    send({ type: 'done', assistantMessage: pieces.join('') });
    reply.end();
  });
}).listen(0, '127.0.0.1');
await once(agent, 'listening');

const paragraph = '**AAPL** holds above VWAP, with support near 187.20 and volume that fades. ';
/**
 * The two repeated parts have 1,054 characters together, so the cut gives every message exactly
 * 1,000.
 */
const messages = Array.from({ length: 100 }, (_, index) => ({
  role: index % 2 ? 'assistant' : 'user',
  content: `${paragraph.repeat(4)}\n\n- ${paragraph.repeat(10)}`.slice(0, 1000),
}));
const updatedAt = new Date(Date.now() - 2 * 86_400_000);
const history = { conversations: [{ id: 'full', title: 'A full chat', updatedAt, messages }] };

/** Run in the page. React passes new props to an element at each render. */
const noteProps = (selector: string) => `{
  const propsOf = (element) => element[Object.keys(element).find((key) => key.startsWith('__reactProps'))];
  const noted = [...document.querySelectorAll(${JSON.stringify(selector)})].map((element) => [element, propsOf(element)]);
  window.countRendered = () => noted.filter(([element, props]) => propsOf(element) !== props).length + ' of ' + noted.length;
}`;
/**
 * The animation frame callback runs before the browser paints and the timeout set in it normally
 * runs after, so the time covers rendering and layout as well as the click handler.
 */
const openFullChat = `new Promise((resolve) => {
  const start = performance.now();
  document.querySelector('[aria-label="Chat history"] li button').click();
  requestAnimationFrame(() => setTimeout(() => resolve(performance.now() - start)));
})`;
/**
 * Notes at each frame the time and how many pieces are visible. The last complete mark gives the
 * count: #0041 means 42 pieces, and no mark gives -1 + 1 = 0. The answer counts as finished at 102
 * articles: the 100 of the history, the question and the answer. From then on the full number of
 * pieces is noted, as the streaming element may be gone.
 */
const followAnswer = `new Promise((resolve) => {
  const frames = [];
  requestAnimationFrame(function frame() {
    const text = document.querySelector('[data-streaming]')?.textContent ?? '';
    const isDone = document.querySelectorAll('article').length === 102;
    frames.push([Date.now(), isDone ? ${PIECES} : Number(/#(\\d{4})[^#]*$/.exec(text)?.[1] ?? -1) + 1]);
    // The finished message takes its time in the frame after it.
    if (frames.at(-3)?.[1] === ${PIECES} && isDone) resolve(frames);
    else requestAnimationFrame(frame);
  });
})`;

const { server, browser, stop } = await startAppInBrowser({ alwaysOpen: true });
try {
  const page = await openSignedInPage(browser, server.url, {
    watchlist: symbols,
    scripts: [
      `localStorage.trading_watchlist_active_symbol = '${symbols[0]}'`,
      `localStorage.watchlist_copilot_chat_history_v2 = ${JSON.stringify(JSON.stringify(history))}`,
    ],
  });
  const url = `http://127.0.0.1:${(agent.address() as AddressInfo).port}`;
  // The page's request for an answer goes to the scripted agent instead of the app's server. The
  // agent replies to any path, so its bare address is enough.
  await page.route('**/messages-stream', (route) => route.continue({ url }));
  await page.getByText(/^C \$/).waitFor();
  // Until every row has a price.
  await page.waitForTimeout(10_000);

  await page.getByRole('button', { name: 'Chat history' }).click();
  await page.getByText('A full chat').waitFor();
  const openMs = await page.evaluate<number>(openFullChat);
  console.log(`a chat of 100 messages opens in ${Math.round(openMs)} ms`);

  const panels = '[role=tabpanel][id$=-copilot] *, [aria-label="Daily briefing"] *';
  // The props must be noted before the wait: countRendered compares the elements found now with
  // their props at the time of the call.
  await page.evaluate(noteProps(panels));
  await page.waitForTimeout(5_000);
  const byQuotes = await page.evaluate<string>('countRendered()');
  console.log(`5 s of quotes re-render ${byQuotes} elements of the copilot and the brief`);

  // This replaces countRendered with one for the chat. It finds only the articles that exist
  // before the question is sent, so the new question and answer are not counted as re-rendered.
  await page.evaluate(noteProps('article, article *'));
  await page.locator('textarea').fill('Tell me everything');
  await page.keyboard.press('Enter');
  const frames = await page.evaluate<[time: number, shownPieces: number][]>(followAnswer);
  // After the slice, index points to the previous frame: times of 1000, 1016 and 1140 give gaps of
  // 16 and 124. The lags use the same pairing. If the previous frame showed 42 pieces, sentAt[42]
  // is the first one it lacked. A piece sent after the current frame gives a negative lag, which
  // the maximum passes over, and when no piece is left the lag is 0.
  const gaps = frames.slice(1).map(([time], index) => time - frames[index]![0]);
  // How long the first chunk missing from the previous frame has waited.
  const lags = frames.slice(1).map(([time], index) => time - (sentAt[frames[index]![1]] ?? time));
  const byAnswer = await page.evaluate<string>('countRendered()');
  console.log(
    `an answer of ${PIECES} pieces: longest frame ${Math.max(...gaps)} ms, ` +
      `${gaps.filter((gap) => gap > 100).length} of ${gaps.length} over 100 ms; ` +
      `text at most ${Math.max(...lags)} ms behind; ${byAnswer} earlier elements re-rendered`,
  );
} finally {
  await stop();
  agent.close();
}
