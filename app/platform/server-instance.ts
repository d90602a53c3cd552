/**
 * One server for each data folder: two would overwrite each other's account. A file in the folder,
 * which only the same user can read, names the running one.
 */
import { randomUUID } from 'node:crypto';
import { mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { AppError } from '../shared/errors';
import { parseJsonRecord } from '../shared/json';
import { watchDataFolder } from './data-folder';
import { isDiskFull, readTextFileSync } from './files';
import { isPortFree } from './listening';
import { isProcessAlive } from './process-alive';
import { temporaryNameFor } from './temporary-files';

interface ServerInstance {
  id: string;
  pid: number;
  port: number;
}

const REPLY_TIMEOUT_MS = 1_000;
/** Enough for a server that has claimed its folder to begin to listen. */
const MAX_ATTEMPTS = 10;
const PAUSE_MS = 500;

const lockFileOf = (folder: string) => path.join(folder, 'server.lock');

function parseInstance(text: string | null): ServerInstance | null {
  // A crash or a full disk may have cut it off.
  return parseJsonRecord(text ?? '') as ServerInstance | null;
}

/** Returns the id of the server on a port, or null if none responds. */
export async function fetchServerId(port: number | string): Promise<string | null> {
  try {
    const signal = AbortSignal.timeout(REPLY_TIMEOUT_MS);
    const reply = await fetch(`http://127.0.0.1:${port}/api/health`, { signal });
    const { instance } = (await reply.json()) as { instance?: unknown };
    return typeof instance === 'string' ? instance : null;
  } catch {
    return null;
  }
}

/** The id of the server in this process, by folder: a full disk may have no room for its file. */
const ownIds = new Map<string, string>();

function holdsLock(id: string, folder: string): boolean {
  try {
    return parseInstance(readTextFileSync(lockFileOf(folder)))?.id === id;
  } catch {
    return false;
  }
}

/** Whether the server with this id serves the folder, and so belongs to the same user. */
export function servesFolder(id: string, folder: string): boolean {
  return ownIds.get(folder) === id || holdsLock(id, folder);
}

/** A crash leaves the file behind, and its process id may belong to another program by now. */
async function isRunning({ id, pid, port }: ServerInstance): Promise<boolean> {
  for (let attempt = 1; attempt <= MAX_ATTEMPTS; attempt += 1) {
    if (pid === process.pid || !isProcessAlive(pid)) return false;
    const found = await fetchServerId(port);
    if (found) return found === id;
    await wait(PAUSE_MS);
  }
  // Too busy to reply, perhaps.
  return !(await isPortFree(port));
}

/** Creates the file, unless another server has done so. */
function createLock(file: string, instance: ServerInstance): boolean {
  try {
    writeFileSync(file, JSON.stringify(instance), { mode: 0o600, flag: 'wx' });
    return true;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EEXIST') return false;
    // Who holds a position must still be able to close it.
    if (isDiskFull(error)) return true;
    throw error;
  }
}

/** Removes what a crash has left, but not the lock of a server that has just done the same. */
function removeAbandonedLock(file: string, text: string): void {
  const aside = temporaryNameFor(file);
  try {
    renameSync(file, aside);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return;
    throw error;
  }
  if (readTextFileSync(aside) === text) rmSync(aside);
  else renameSync(aside, file);
}

/**
 * Claims the folder until this process exits, and returns the id for the health route. Throws if
 * another server uses it.
 */
export async function claimDataFolder(folder: string, port: number): Promise<string> {
  const file = lockFileOf(folder);
  const instance: ServerInstance = { id: randomUUID(), pid: process.pid, port };
  mkdirSync(folder, { recursive: true });
  while (!createLock(file, instance)) {
    // Another server may be writing it at this moment.
    if (!parseInstance(readTextFileSync(file))) await wait(PAUSE_MS);
    const text = readTextFileSync(file);
    const other = parseInstance(text);
    if (other && (await isRunning(other))) {
      throw new AppError(
        `Nimbrel is already running on port ${other.port} with the data folder ${folder}. Close it first.`,
      );
    }
    if (text !== null) removeAbandonedLock(file, text);
  }
  ownIds.set(folder, instance.id);
  watchDataFolder(folder, file);
  process.on('exit', () => {
    if (holdsLock(instance.id, folder)) rmSync(file, { force: true });
  });
  return instance.id;
}
