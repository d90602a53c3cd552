/** Saved strategies. Every operation is synchronous, so no two interleave. */
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync } from 'node:fs';
import path from 'node:path';
import { assertDataFolder } from '../../platform/data-folder';
import { removeFolderSync } from '../../platform/files';
import { normalizeBarSize } from '../../shared/bar-sizes';
import type { StrategyInfographic } from '../../shared/client-strategies';
import { codedText } from '../../shared/coded-texts';
import { errorText, InvalidInputError, NotFoundError } from '../../shared/errors';
import type {
  PythonStrategyMeta,
  PythonStrategySaveRequest,
  StrategyDeployment,
} from '../../shared/python-strategies';
import { REGULAR_SESSION } from '../../shared/session-window';
import { isSameSymbol, isUnsupportedSymbol, normalizeSymbol } from '../../shared/symbols';
import { isRecord, readRecord, readText } from '../../shared/value-readers';
import { DEFAULT_BAR_SIZE, STRATEGIES_ROOT } from '../config';
import { findOpenShares } from '../../strategy-shares';
import type { Unchecked } from '../types';
import { chooseBars } from './lookback';
import { dropPendingEntries } from './signals';
import {
  isValidId,
  readStrategyFile,
  readStrategyRecord,
  slugifyName,
  writeStrategyFile,
} from './strategy-files';
import { forgetUnsaved } from '../../platform/unsaved-files';

const MAX_NAME_CHARS = 120;
const MAX_DESCRIPTION_CHARS = 2000;

/** Unwraps the result of a lookup by id, and throws a 404 for null or false. */
export function requireStrategy<Found>(found: Found | null | false): Found {
  if (!found) throw new NotFoundError(codedText('STRATEGY_MISSING'));
  return found;
}

/** Hours that are no texts, such as `{"hour": 9}`, count as missing: the runner takes the regular ones. */
function readDeployment({ deployment }: PythonStrategyMeta): StrategyDeployment | undefined {
  if (!isRecord(deployment)) return undefined;
  const { sessionStart, sessionEnd } = REGULAR_SESSION;
  return {
    ...deployment,
    sessionStart: readText(deployment.sessionStart) || sessionStart,
    sessionEnd: readText(deployment.sessionEnd) || sessionEnd,
  };
}

export function readMeta(id: string): PythonStrategyMeta | null {
  const meta = readStrategyRecord<PythonStrategyMeta>(id, 'meta.json');
  if (!meta || !isValidId(meta.id)) return null;
  return {
    ...meta,
    // Its own, as a folder that was copied by hand must not act on the files of its original.
    id,
    // Tools write anything, but screens need texts.
    name: readText(meta.name) || id,
    symbol: readText(meta.symbol) || null,
    barSize: readText(meta.barSize),
    description: readText(meta.description),
    status: readText(meta.status),
    params: readRecord(meta.params),
    deployment: readDeployment(meta),
  };
}

/** Stamps `updatedAt` and returns what was stored. */
export function writeMeta(meta: PythonStrategyMeta): PythonStrategyMeta {
  const stamped = { ...meta, updatedAt: new Date().toISOString() };
  writeStrategyFile(meta.id, 'meta.json', stamped);
  return stamped;
}

function listFolders(): string[] {
  assertDataFolder(STRATEGIES_ROOT);
  mkdirSync(STRATEGIES_ROOT, { recursive: true });
  const entries = readdirSync(STRATEGIES_ROOT, { withFileTypes: true });
  return entries.filter((entry) => !entry.isFile()).map(({ name }) => name);
}

/** One that can't be read never runs. It is listed all the same, since it may have been running. */
function readMetaOrProblem(id: string): PythonStrategyMeta | [] {
  try {
    return readMeta(id) ?? [];
  } catch (error) {
    const unknown = { symbol: null, barSize: '', params: {}, description: '', status: 'draft' };
    const problem = errorText(error, 'unreadable');
    // On top of the list.
    const now = new Date().toISOString();
    return { id, name: id, ...unknown, createdAt: now, updatedAt: now, problem };
  }
}

/** Most recently updated first, without code. */
export function listPythonStrategies(): PythonStrategyMeta[] {
  return listFolders()
    .flatMap(readMetaOrProblem)
    .sort((first, second) => readText(second.updatedAt).localeCompare(readText(first.updatedAt)));
}

export function getPythonStrategy(id: string): (PythonStrategyMeta & { code: string }) | null {
  const meta = readMeta(id);
  const code = readStrategyFile(id, 'strategy.py');
  return meta && code !== null ? { ...meta, code } : null;
}

/** Identifies all that a save can change. Starting or stopping a strategy doesn't change it. */
export function readVersion(strategyId: string): string {
  const strategy = requireStrategy(getPythonStrategy(strategyId));
  const { name, symbol, barSize, params, description, code } = strategy;
  const content = JSON.stringify([name, symbol, barSize, params, description, code]);
  return createHash('sha256').update(content).digest('hex');
}

/** The exits of a position in the old symbol would never come. */
function assertNothingOpen({ id, name, symbol, deployment }: PythonStrategyMeta): void {
  if (deployment?.active) {
    throw new InvalidInputError(codedText('SYMBOL_IN_USE', { name }));
  }
  const { shares } = findOpenShares(id);
  if (shares === 0) return;
  const side = shares > 0 ? 'long' : 'short';
  const values = { name, quantity: Math.abs(shares), symbol: symbol ?? '', side };
  throw new InvalidInputError(codedText('POSITION_STILL_HELD', values));
}

/** Creates or updates. Stored values fill what the request leaves out; a deployment goes on. */
export function savePythonStrategy(
  request: Unchecked<PythonStrategySaveRequest>,
): PythonStrategyMeta {
  const { code, params } = request;
  if (typeof code !== 'string' || !code.trim()) {
    throw new InvalidInputError('Strategy code is required.');
  }
  const name = readText(request.name);
  const id = readText(request.id) || slugifyName(name);
  if (!isValidId(id)) {
    throw new InvalidInputError(
      `Invalid strategy id "${String(id)}". Use lowercase letters, digits, "-" or "_".`,
    );
  }
  if (request.revises && request.revises !== readVersion(id)) {
    throw new InvalidInputError(codedText('REVISION_OUTDATED', { name: name || id }));
  }
  const stored = readMeta(id);
  const symbolText = readText(request.symbol).trim();
  if (isUnsupportedSymbol(symbolText)) {
    throw new InvalidInputError(codedText('NOT_A_SYMBOL', { symbol: symbolText }));
  }
  const symbol = normalizeSymbol(symbolText || stored?.symbol) || null;
  if (stored?.symbol && !isSameSymbol(symbol ?? '', stored.symbol)) assertNothingOpen(stored);
  const status = readText(request.status) || stored?.status || 'draft';
  const description = readText(request.description ?? stored?.description);
  const barSize = readText(request.barSize) || stored?.barSize || DEFAULT_BAR_SIZE;
  const known = [stored, stored?.deployment].map((one) => normalizeBarSize(one?.barSize));
  // The new code may be written for the new bars. Without a change, those stay that the deployment has chosen.
  const bars = !known.includes(normalizeBarSize(barSize)) && chooseBars(barSize);
  const now = new Date().toISOString();
  const meta: PythonStrategyMeta = {
    id,
    name: (name || readText(stored?.name) || id).slice(0, MAX_NAME_CHARS),
    symbol,
    barSize,
    params: isRecord(params) ? params : (stored?.params ?? {}),
    description: description.slice(0, MAX_DESCRIPTION_CHARS),
    status: stored?.deployment?.active ? 'deployed' : status,
    createdAt: stored?.createdAt ?? now,
    updatedAt: now,
    ...(stored?.deployment && { deployment: { ...stored.deployment, ...bars } }),
    ...(stored?.infographic && { infographic: stored.infographic }),
  };
  writeStrategyFile(id, 'strategy.py', code);
  writeStrategyFile(id, 'meta.json', meta);
  return meta;
}

/** Removes the strategy's folder, but not its signals. Returns whether there was one. */
export function deletePythonStrategy(id: string): boolean {
  if (!isValidId(id)) return false;
  const folder = path.join(STRATEGIES_ROOT, id);
  if (!existsSync(folder)) return false;
  removeFolderSync(folder);
  forgetUnsaved(folder);
  dropPendingEntries(id);
  return true;
}

export function saveStrategyInfographic(
  id: string,
  infographic: StrategyInfographic,
): PythonStrategyMeta | null {
  const meta = readMeta(id);
  return meta && writeMeta({ ...meta, infographic });
}
