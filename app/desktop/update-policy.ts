/** Decides whether an available update must be installed before the app starts. */
import { isRecord, readText } from '../shared/value-readers';

type InstallMode = 'force' | 'optional';

/**
 * `release-policy.json`, published beside the update feed. Parsed leniently: a mistake in it must
 * lead to an update rather than prevent one.
 */
export interface ReleasePolicy {
  /** Entries by offered version. They override the rest of the document. */
  versions?: unknown;
  /**
   * Installed versions below this must update, whatever the modes say. An entry's own minimum
   * replaces this one, even with a lower version.
   */
  minimumSupportedVersion?: unknown;
  /**
   * Only `optional`, in any letter case, leaves the choice to the user; other text means `force`.
   */
  installMode?: unknown;
  defaultInstallMode?: unknown;
  message?: unknown;
}

export interface UpdateDecision {
  installMode: InstallMode;
  reason: 'below-minimum-supported-version' | 'version-policy' | 'channel-policy';
  minimumSupportedVersion: string | null;
  /** May be empty. */
  message: string;
}

/**
 * The minimum is checked first and outranks the modes. After that the first mode text found wins:
 * the version's entry, then `installMode`, then `defaultInstallMode`, and `force` if there is
 * none.
 */
export function decideUpdatePolicy(offer: {
  appVersion: string;
  updateVersion: string;
  policy?: ReleasePolicy | undefined;
}): UpdateDecision {
  const { appVersion, updateVersion, policy = {} } = offer;
  const entry = findVersionPolicy(policy, updateVersion);
  const minimum =
    readText(entry.minimumSupportedVersion) || readText(policy.minimumSupportedVersion);
  const common = {
    minimumSupportedVersion: minimum || null,
    message: readText(entry.message) || readText(policy.message),
  };
  if (minimum && compareVersions(appVersion, minimum) < 0) {
    return { installMode: 'force', reason: 'below-minimum-supported-version', ...common };
  }
  // Picked before it is interpreted, so a misspelt mode isn't passed over for the next one: `opt`
  // in the entry and `optional` in the channel give `force`.
  const mode =
    readText(entry.installMode) ||
    readText(policy.installMode) ||
    readText(policy.defaultInstallMode);
  return {
    installMode: mode.trim().toLowerCase() === 'optional' ? 'optional' : 'force',
    reason: readText(entry.installMode) ? 'version-policy' : 'channel-policy',
    ...common,
  };
}

/**
 * Tries the offered version as given, then without its `v`, then with a small one: `V1.4.0`,
 * `1.4.0`, `v1.4.0`. Values that aren't records are skipped, and an empty entry lets the channel's
 * fields apply.
 */
function findVersionPolicy({ versions }: ReleasePolicy, version: string): ReleasePolicy {
  if (!isRecord(versions)) return {};
  const normalized = normalizeVersion(version);
  const names = [version, normalized, `v${normalized}`];
  return names.map((name) => versions[name]).find(isRecord) ?? {};
}

/**
 * Compares versions like Semantic Versioning: 1 if `left` is higher, -1 if it is lower. Missing or
 * odd parts are tolerated.
 */
export function compareVersions(left: string, right: string): -1 | 0 | 1 {
  const [a, b] = [parseVersion(left), parseVersion(right)];
  for (const index of [0, 1, 2]) {
    const order = compare(a.core[index] ?? 0, b.core[index] ?? 0);
    if (order !== 0) return order;
  }
  return comparePrereleases(a.prerelease, b.prerelease);
}

function normalizeVersion(version: string): string {
  return version.trim().replace(/^v/i, '');
}

/**
 * `v1.0.0-beta-2+build.9` gives core `[1, 0, 0]` and prerelease `['beta-2']`. The build is cut off
 * first, as it may contain hyphens itself, and later hyphens are put back. A piece that `parseInt`
 * can't read counts as 0.
 */
function parseVersion(version: string): { core: number[]; prerelease: string[] } {
  const [withoutBuild = ''] = normalizeVersion(version).split('+');
  const [core = '', ...rest] = withoutBuild.split('-');
  const prerelease = rest.join('-');
  return {
    core: core.split('.').map((piece) => Number.parseInt(piece, 10) || 0),
    prerelease: prerelease ? prerelease.split('.') : [],
  };
}

function comparePrereleases(left: string[], right: string[]): -1 | 0 | 1 {
  // A release ranks above its prereleases.
  if (left.length === 0 || right.length === 0) return compare(right.length, left.length);
  for (let index = 0; index < Math.max(left.length, right.length); index += 1) {
    const [a, b] = [left[index], right[index]];
    // The identifiers so far were equal, so the longer list is higher: `beta` is below `beta.2`.
    if (a === undefined || b === undefined) return a === undefined ? -1 : 1;
    const order = compareIdentifiers(a, b);
    if (order !== 0) return order;
  }
  return 0;
}

/**
 * Two numbers compare by value, so 2 is below 11. A number ranks below an identifier with other
 * characters, and two of those compare as text.
 */
function compareIdentifiers(left: string, right: string): -1 | 0 | 1 {
  const [isLeftNumber, isRightNumber] = [/^\d+$/.test(left), /^\d+$/.test(right)];
  if (isLeftNumber && isRightNumber) return compare(Number(left), Number(right));
  if (isLeftNumber !== isRightNumber) return isLeftNumber ? -1 : 1;
  return compare(left, right);
}

function compare<Value extends number | string>(left: Value, right: Value): -1 | 0 | 1 {
  if (left === right) return 0;
  return left < right ? -1 : 1;
}
