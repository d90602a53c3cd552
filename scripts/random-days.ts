/**
 * `npm run random-days -- [kind] [first day] [number of days]` plays random days until one fails, or
 * for ever. `--survey` lists all days that fail, without shortening them. `--jobs 2` leaves the other
 * cores alone.
 */
import { fork } from 'node:child_process';
import { availableParallelism } from 'node:os';
import { parseArgs } from 'node:util';
import { dayKinds, type DayKindName } from '../tests/random-days/kinds';
import { playDay } from '../tests/random-days/play-day';

const { values, positionals } = parseArgs({
  allowPositionals: true,
  options: {
    survey: { type: 'boolean', default: false },
    jobs: { type: 'string', default: String(availableParallelism()) },
  },
});
const [kind = 'client', first = '1', count = 'Infinity'] = positionals;
if (!(kind in dayKinds)) {
  console.error(`Unknown kind "${kind}". There are: ${Object.keys(dayKinds).join(', ')}.`);
  process.exit(1);
}

/** One of the processes: plays the days that it is given. */
function work(): void {
  process.on('message', (seed: number) => {
    void playDay(kind as DayKindName, seed, { isShortened: !values.survey }).then((failure) =>
      process.send?.(failure),
    );
  });
}

/** Gives each process the next day as soon as it has played one. */
function distribute(): void {
  const end = Number(first) + Number(count);
  let next = Number(first);
  let [played, failed] = [0, 0];
  const startedAt = performance.now();
  const report = () => {
    const seconds = (performance.now() - startedAt) / 1000 / Math.max(1, played);
    console.log(`${played} days, ${failed} with a fault, ${seconds.toFixed(2)} s each.`);
  };
  const finishDay = (failure: string | null) => {
    played += 1;
    if (failure !== null) {
      failed += 1;
      process.exitCode = 1;
      console.error(failure);
      if (!values.survey) process.exit();
    }
    if (played % 100 === 0) report();
  };
  const startWorker = () => {
    const worker = fork(import.meta.filename, process.argv.slice(2), {
      env: { ...process.env, RANDOM_DAYS_WORKER: '1' },
      // The other cores play their own days.
      execArgv: [...process.execArgv, '--max-semi-space-size=64', '--single-threaded-gc'],
    });
    let day: number | null = null;
    const giveNext = () => {
      day = next < end ? next++ : null;
      if (day === null) worker.disconnect();
      else worker.send(day);
    };
    worker.on('message', (failure: string | null) => {
      finishDay(failure);
      giveNext();
    });
    worker.on('exit', (code, signal) => {
      if (day === null) return;
      finishDay(`Day ${day}: its process has ended with ${signal ?? code}.`);
      startWorker();
    });
    giveNext();
  };
  for (let index = 0; index < Math.min(Number(values.jobs), Number(count)); index += 1)
    startWorker();
  process.on('exit', report);
}

if (process.env['RANDOM_DAYS_WORKER']) work();
else distribute();
