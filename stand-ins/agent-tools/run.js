/**
 * What the three tools share: the record of each call, and the ways to misbehave that a test asks
 * for. Both lie in the folder that NIMBREL_AGENT_STAND_INS names; a tool that waits ends with it.
 */
import { Buffer } from 'node:buffer';
import { spawn } from 'node:child_process';
import { appendFileSync, existsSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { setInterval } from 'node:timers';
import { setTimeout as wait } from 'node:timers/promises';

const folder = process.env.NIMBREL_AGENT_STAND_INS;
const WATCH_MS = 100;

/** Adds to what is known of this call. */
export function record(details) {
  if (!folder) return;
  const line = `${JSON.stringify({ pid: process.pid, ...details })}\n`;
  appendFileSync(path.join(folder, 'calls.jsonl'), line);
}

function readTraits(tool) {
  if (!folder) return new Set();
  try {
    return new Set(JSON.parse(readFileSync(path.join(folder, `${tool}.json`), 'utf8')));
  } catch (error) {
    if (error.code === 'ENOENT') return new Set();
    throw error;
  }
}

/** Waits until it is killed, at the latest when whoever asked for it has gone. */
export function hang() {
  setInterval(() => {
    if (!folder || !existsSync(folder)) process.exit(1);
  }, WATCH_MS);
  return new Promise(() => {});
}

/** Begins a call and answers how the tool is to behave: see `AgentTrait`. */
export function begin(tool) {
  const traits = readTraits(tool);
  record({
    tool,
    args: process.argv.slice(2),
    folder: process.cwd(),
    variables: Object.keys(process.env),
  });
  if (traits.has('ignore-sigterm')) process.on('SIGTERM', () => {});
  if (traits.has('leave-child')) {
    // It holds the tool's output open, as a shell command left running does.
    const child = spawn(process.execPath, [import.meta.filename], { stdio: 'inherit' });
    child.unref();
    record({ childPid: child.pid });
  }
  return traits;
}

export async function readInput() {
  const pieces = [];
  for await (const piece of process.stdin) pieces.push(piece);
  const input = Buffer.concat(pieces).toString('utf8');
  record({ input });
  return input;
}

/** Ends with an error, once all that was written has gone out. */
export function fail(message, exitCode = 1) {
  process.stderr.write(`${message}\n`);
  process.exitCode = exitCode;
}

/** Hands over a text in pieces, as a model writes it. */
export async function writeInPieces(text, write) {
  for (const piece of text.match(/\s*(?:\S+\s*){1,4}/g) ?? []) {
    write(piece);
    await wait(8);
  }
}

/** Reads options whose value is the next word, whatever that is. */
export function readOptions(args, { flags, values }) {
  const options = {};
  const words = [];
  for (let index = 0; index < args.length; index += 1) {
    const word = args[index];
    if (word === '-' || !word.startsWith('-')) words.push(word);
    else if (flags.includes(word)) options[word] = [...(options[word] ?? []), true];
    else if (!values.includes(word)) throw new Error(`unexpected argument '${word}' found`);
    else if (index + 1 === args.length) throw new Error(`a value is required for '${word}'`);
    else options[word] = [...(options[word] ?? []), args[(index += 1)]];
  }
  return { options, words };
}

// The child that `begin` leaves behind.
if (process.argv[1] === import.meta.filename) await hang();
