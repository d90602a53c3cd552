/** Plays random trading days, each in one of several processes. */
import { fork } from 'node:child_process';
import { availableParallelism } from 'node:os';
import { parseArgs } from 'node:util';
import { dayKinds, type DayKindName } from '../tests/random-days/kinds';
import { playDay } from '../tests/random-days/play-day';
import { readArguments } from './read-arguments';

const help = `npm run random-days [-- KIND FIRST COUNT OPTIONS]: plays random trading days until one fails

  KIND      ${Object.keys(dayKinds).join(', ')} (default: client)
  FIRST     the number of the first day (default: 1)
  COUNT     how many days (default: no end)
  --survey  lists all days that fail, without shortening them
  --jobs N  how many days are played at the same time (default: one for each core)
  --help    prints this text`;

/**
 * Throws on wrong input, as parseArgs itself does for unknown options. readArguments catches both,
 * prints the message above the help and exits with 1.
 */
function readOptions() {
  const { values, positionals } = parseArgs({
    allowPositionals: true,
    options: {
      survey: { type: 'boolean', default: false },
      jobs: { type: 'string', default: String(availableParallelism()) },
      help: { type: 'boolean', short: 'h', default: false },
    },
  });
  const [kind = 'client', first = '1', count, ...others] = positionals;
  if (!Object.hasOwn(dayKinds, kind)) throw new Error(`Unknown kind "${kind}".`);
  if (others.length > 0) throw new Error(`Unexpected "${others.join(' ')}".`);
  // The pattern refuses what Number would let through: "0", "-1", "2.5" and "1e3" all throw.
  const toNumber = (name: string, text: string) => {
    if (/^[1-9]\d*$/.test(text)) return Number(text);
    throw new Error(`${name} takes a whole number from 1 on, not "${text}".`);
  };
  return {
    ...values,
    kind: kind as DayKindName,
    first: toNumber('FIRST', first),
    count: count === undefined ? Infinity : toNumber('COUNT', count),
    jobs: toNumber('--jobs', values.jobs),
  };
}

/**
 * Runs in the parent and in the forked processes alike. They get the same arguments, so only the
 * number of a day has to be sent.
 */
const { kind, first, count, jobs, survey } = readArguments(readOptions, help);

/** One of the processes: plays the days that it is given. */
function work(): void {
  process.on('message', (seed: number) => {
    // Answers with null for a passed day, else with the failure. A rejected promise would end this
    // process, which the parent's exit handler counts as a failed day.
    void playDay(kind, seed, { isShortened: !survey }).then((failure) => process.send?.(failure));
  });
}

/** Gives each process the next day as soon as it has played one. */
function distribute(): void {
  // The end is exclusive: first 5 and count 3 play days 5, 6 and 7. Without a count it is Infinity
  // and is never reached.
  const end = first + count;
  let next = first;
  let [played, failed] = [0, 0];
  const startedAt = performance.now();
  const report = () => {
    // Elapsed time divided by days, so parallel processes lower it: 100 days in 50 s give 0.50 s
    // each. The maximum avoids a division by zero before the first day is done.
    const seconds = (performance.now() - startedAt) / 1000 / Math.max(1, played);
    console.log(`${played} days, ${failed} with a fault, ${seconds.toFixed(2)} s each.`);
  };
  const finishDay = (failure: string | null) => {
    played += 1;
    if (failure !== null) {
      failed += 1;
      process.exitCode = 1;
      console.error(survey ? failure.replaceAll('\n', ' ') : failure);
      // Exits with the code 1 set above, and the exit listener still prints the report.
      if (!survey) process.exit();
    }
    if (played % 100 === 0) report();
  };
  const startWorker = () => {
    const worker = fork(import.meta.filename, process.argv.slice(2), {
      env: { ...process.env, RANDOM_DAYS_WORKER: '1' },
      // The other cores play their own days.
      execArgv: [...process.execArgv, '--max-semi-space-size=64', '--single-threaded-gc'],
    });
    // The day being played. Null means that none was left, which tells a planned end from a crash.
    let day: number | null = null;
    const giveNext = () => {
      day = next < end ? next++ : null;
      // Without the channel, nothing keeps an idle worker alive, so it ends by itself.
      if (day === null) worker.disconnect();
      else worker.send(day);
    };
    worker.on('message', (failure: string | null) => {
      finishDay(failure);
      giveNext();
    });
    worker.on('exit', (code, signal) => {
      if (day === null) return;
      // The lost day counts as failed and isn't played again. In a survey, a new process goes on
      // with the next day.
      finishDay(`Day ${day}: its process has ended with ${signal ?? code}.`);
      startWorker();
    });
    giveNext();
  };
  // No more processes than days: 8 jobs for 3 days start 3.
  for (let index = 0; index < Math.min(jobs, count); index += 1) startWorker();
  process.on('exit', report);
}

if (process.env['RANDOM_DAYS_WORKER']) work();
else distribute();
