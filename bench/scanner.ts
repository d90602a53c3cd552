/**
 * The scanner script's time and memory when each request to Yahoo takes 100 ms, and how long 5 MB
 * of SEC company facts block the event loop.
 */
import { createServer, request as forward } from 'node:http';
import path from 'node:path';
import { closeNow, listenOnLoopback } from '../app/platform/listening';
import { runToCompletion } from '../app/platform/run-to-completion';
import { APP_FILES_ROOT, buildPythonEnv, findPython } from '../app/python-runtime';
import { buildResearchFundamentals } from '../app/stock-research-service/sec-facts';
import { companyOf, startMarketFeedStandIn } from '../stand-ins/market-feed';
import { listFacts } from '../stand-ins/sec/books';

const LATENCY_MS = 100;
/**
 * A lower bound for the payload, since the number of copies is rounded up and the other facts come
 * on top.
 */
const FACTS_BYTES = 5_000_000;
/**
 * Runs the script, then prints its peak memory in MB. An upper bound, because Linux includes the
 * fork.
 */
const measuredRun = `import resource, runpy, sys
runpy.run_path(sys.argv.pop(1), run_name="__main__")
print(resource.getrusage(0).ru_maxrss / (1e6 if sys.platform == "darwin" else 1e3), file=sys.stderr)`;

const letter = (index: number) => String.fromCharCode(65 + (index % 26));
/**
 * Names run from ZQAA (index 0) through ZQBB (index 27) to ZQRH (index 449). The two letters allow
 * 676 distinct names; beyond that `letter` wraps round and names repeat.
 */
const extraStocks = Array.from(
  { length: 450 },
  (_, index) => `ZQ${letter(Math.floor(index / 26))}${letter(index)}`,
);
const feed = await startMarketFeedStandIn({ extraStocks });
let requests = 0;
/**
 * A proxy before the market feed that holds back each reply for `LATENCY_MS` after its headers
 * arrive. The timers are independent, so parallel requests wait together and a chain of requests
 * adds up: ten in a row cost at least a second, ten at once about 100 ms.
 */
const slowYahoo = createServer((request, response) => {
  requests++;
  const { method, headers } = request;
  const upstream = forward(`${feed.url}${request.url}`, { method, headers }, (reply) => {
    setTimeout(() => reply.pipe(response.writeHead(reply.statusCode!, reply.headers)), LATENCY_MS);
  });
  request.pipe(upstream);
});
const slowUrl = `http://127.0.0.1:${await listenOnLoopback(slowYahoo, 0)}`;

const python = await findPython();

/**
 * The script's path goes in as the first argument, and `measuredRun` removes it again, so the
 * script sees just its own options. These are split at single spaces, so no option value may
 * contain one. The result's stdout is the script's JSON and its stderr ends with the memory
 * figure.
 */
async function run(base: string, args: string) {
  const script = path.join(APP_FILES_ROOT, 'opportunity_scanner_yf.py');
  return runToCompletion(python, ['-c', measuredRun, script, ...args.split(' ')], {
    cwd: APP_FILES_ROOT,
    env: buildPythonEnv(python, { YAHOO_FINANCE_API_BASE: base }),
    timeoutMs: 180_000,
  });
}

for (const [title, args] of Object.entries({
  'scan of 20 rows': '--once --summary-only',
  'scan of 200 rows': '--once --summary-only --limit 200 --candidate-limit 250 --deep-limit 200',
  overview: '--market-overview',
})) {
  // The stand-in generates each history at its first request.
  await run(feed.url, args);
  // Drops the count of the previous title. The run just before goes straight to the feed and
  // doesn't pass through the counting proxy.
  requests = 0;
  const startedAt = performance.now();
  const { stdout, stderr } = await run(slowUrl, args);
  const seconds = ((performance.now() - startedAt) / 1000).toFixed(1);
  // A scan lists its rows under `data` and the overview under `sectors`, so the row count below
  // takes whichever is there. Stdout has to be a single JSON document, and stderr a bare number,
  // or the memory prints as NaN.
  const { data, sectors } = JSON.parse(stdout) as Record<string, unknown[] | undefined>;
  console.log(
    `${title}: ${seconds} s, ${Math.round(Number(stderr))} MB, ${requests} requests, ${(data ?? sectors)?.length} rows`,
  );
}
await Promise.all([closeNow(slowYahoo), feed.stop()]);

const facts = listFacts('0000000001', companyOf(feed.market.find('AAPL')!)!, Date.now());
const concept = facts['us-gaap'].Revenues;
/**
 * Fills up to the wanted size with copies of one concept: if it takes 20,000 characters, 250
 * copies are added. They share one object here, but the JSON spells out each of them, so parsing
 * creates separate ones.
 */
const copies = Math.ceil(FACTS_BYTES / JSON.stringify(concept).length);
for (let index = 0; index < copies; index++)
  Object.assign(facts['us-gaap'], { [`Other${index}`]: concept });
const bytes = Buffer.from(JSON.stringify({ facts }));
/**
 * Decoding, parsing and building are timed together. Nothing is awaited in between, so the whole
 * duration is time in which the event loop can't do anything else.
 */
const startedAt = performance.now();
buildResearchFundamentals(JSON.parse(bytes.toString()) as Record<string, unknown>);
console.log(
  `${(bytes.length / 1e6).toFixed(1)} MB of company facts: ${Math.round(performance.now() - startedAt)} ms`,
);
