/**
 * Shared by the three tools: records each call, and applies the failures that a test has requested.
 * Both use the folder in NIMBREL_AGENT_STAND_INS; a waiting tool exits when it is deleted.
 */
import { Buffer } from 'node:buffer';
import { spawn } from 'node:child_process';
import { appendFileSync, existsSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { setInterval } from 'node:timers';
import { setTimeout as wait } from 'node:timers/promises';

const folder = process.env.NIMBREL_AGENT_STAND_INS;
const WATCH_MS = 100;

/** Adds fields to the record of this call. */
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

/** Waits to be killed, at the latest when the folder is gone. */
export function hang() {
  setInterval(() => {
    if (!folder || !existsSync(folder)) process.exit(1);
  }, WATCH_MS);
  return new Promise(() => {});
}

/** Records a call and returns the tool's traits: see `AgentTrait`. */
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
    // It keeps the tool's output open, like a shell command left running.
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

/** Exits with an error after all output was flushed. */
export function fail(message, exitCode = 1) {
  process.stderr.write(`${message}\n`);
  process.exitCode = exitCode;
}

/** Writes a text in parts, like a model. */
export async function writeInPieces(text, write) {
  for (const piece of text.match(/\s*(?:\S+\s*){1,4}/g) ?? []) {
    write(piece);
    await wait(8);
  }
}

/** Parses options whose value is the next argument, whatever that is. */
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

// The process that `begin` leaves behind.
if (process.argv[1] === import.meta.filename) await hang();
