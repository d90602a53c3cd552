/** The copilot's own share of a turn: building the prompt, relaying text, and memory over time. */
import { execFileSync } from 'node:child_process';
import { loadavg } from 'node:os';
import { performance } from 'node:perf_hooks';
import { buildWatchlistCopilotPrompt } from '../app/copilot/prompt/chat-prompt';
import { askCopilot, makeContext, script, scriptedClaudeEnv } from '../tests/helpers/copilot';
import { startServer } from '../tests/helpers/server';

const PROMPT_RUNS = 200;
const TURNS_AT_ONCE = 10;
const PIECES = 200;
const MEMORY_TURNS = 200;

const context = makeContext(100);

/**
 * Takes percentiles by nearest rank, without interpolation: of 200 times, the median is the 100th
 * in order and p99 the 198th. The sorted copy leaves the caller's array as it was.
 */
function report(what: string, timesMs: number[], targetMs: number): void {
  const sorted = timesMs.toSorted((a, b) => a - b);
  const at = (share: number) => sorted[Math.ceil(sorted.length * share) - 1]?.toFixed(1);
  console.log(`${what}: median ${at(0.5)} ms, p99 ${at(0.99)} ms (target ${targetMs} ms)`);
}

const buildTimes = Array.from({ length: PROMPT_RUNS }, () => {
  const start = performance.now();
  buildWatchlistCopilotPrompt({
    message: 'Which of my symbols has the best momentum today?',
    context,
    history: [],
    language: 'en',
    generatedAt: new Date().toISOString(),
    turnKey: 'c0ffee',
  });
  return performance.now() - start;
});
report('prompt with 100 symbols', buildTimes, 20);

const server = await startServer({ env: scriptedClaudeEnv });
const runAtOnce = (turn: () => Promise<unknown>) =>
  Promise.all(Array.from({ length: TURNS_AT_ONCE }, turn));
try {
  const delays: number[] = [];
  // The pauses alone make each turn last about 4 seconds, so the ten turns overlap for nearly
  // their whole length.
  const steps = Array.from({ length: PIECES }, () => [{ say: '$NOW ' }, { pauseMs: 20 }]).flat();
  await runAtOnce(() =>
    askCopilot(
      server.url,
      { ...script(...steps), context },
      {
        onEvent(event) {
          // Each delta is read as the time at which the agent wrote it. Number ignores the space
          // after it, but two times in one delta would give NaN. All turns add to the same list.
          if (event.type === 'assistant_delta') delays.push(Date.now() - Number(event.content));
        },
      },
    ),
  );
  report(`agent to client, ${TURNS_AT_ONCE} turns at once`, delays, 50);

  const request = { ...script({ say: 'The price is up. '.repeat(200) }), context };
  const memoryMb: number[] = [];
  for (let turns = TURNS_AT_ONCE; turns <= MEMORY_TURNS; turns += TURNS_AT_ONCE) {
    await runAtOnce(() => askCopilot(server.url, request));
    // Turns grow by 10, so every second batch is measured: after 20, 40 and so on up to 200, which
    // makes ten readings.
    if (turns % 20 > 0) continue;
    // Asks for the memory of the server's process, not of this one. The output of ps is a buffer
    // with spaces and a line end, which Number accepts; it is in kilobytes, hence the division by
    // 1024.
    const residentKb = execFileSync('ps', ['-o', 'rss=', '-p', String(server.getPid())]);
    memoryMb.push(Math.round(Number(residentKb) / 1024));
  }
  console.log(`server memory every 20 turns: ${memoryMb.join(', ')} MB`);
  console.log(`load: ${loadavg()[0]?.toFixed(1)}`);
} finally {
  await server.stop();
}
