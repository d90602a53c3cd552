/*
 * Pins down how versions are ordered and which policy field decides between a forced and an
 * optional update. The first two tests call `compareVersions` directly, one over a rising list and
 * one over spellings that must be equal. The others pass policies to `decideUpdatePolicy` and look
 * at selected fields of its decision.
 */
import { expect, test } from 'vitest';
import { compareVersions, decideUpdatePolicy, type ReleasePolicy } from './update-policy';

test('orders versions like Semantic Versioning', () => {
  // Must stay in strictly rising order, since the expected results come from the positions. `''`
  // reads as 0.0.0; `beta-2` is a single identifier, so it ranks above `beta.11`; `1.0.7rc` has no
  // hyphen and counts as the release 1.0.7.
  const rising = [
    '',
    '0.9.10',
    'v1.0.0-alpha',
    '1.0.0-alpha.1',
    '1.0.0-alpha.beta',
    '1.0.0-beta',
    '1.0.0-beta.2',
    '1.0.0-beta.11',
    '1.0.0-beta-2',
    '1.0.0-rc.1+build.9',
    '1.0.0',
    '1.0.7rc',
    '1.1',
    'V1.10.0',
  ];
  for (const [index, version] of rising.entries()) {
    for (const [other, otherVersion] of rising.entries()) {
      // Covers both argument orders and each version against itself: positions 2 and 5 give -1, 5
      // and 2 give 1, equal positions 0.
      expect(compareVersions(version, otherVersion)).toBe(Math.sign(index - other));
    }
  }
});

// Differences that don't count: leading zeros in a numeric identifier, a `v`, build metadata, a
// fourth number, an empty prerelease and outer spaces.
test.each([
  ['1.0.0-01', '1.0.0-1'],
  ['v1.2.3', '1.2.3+5'],
  ['1.2', '1.2.0.9'],
  ['1.2.3-', ' 1.2.3 '],
])('"%s" and "%s" are the same version', (left, right) => {
  expect(compareVersions(left, right)).toBe(0);
});

const below = 'below-minimum-supported-version';

// The columns are case name, policy, installed version, offered version, expected mode and
// expected reason.
test.each<[string, ReleasePolicy | undefined, string, string, string, string]>([
  ['no policy', undefined, '1.3.0', '1.4.0', 'force', 'channel-policy'],
  ['the channel', { installMode: ' Optional ' }, '1.3.0', '1.4.0', 'optional', 'channel-policy'],
  [
    'the channel before the default',
    { defaultInstallMode: 'optional', installMode: 'force' },
    '1.3.0',
    '1.4.0',
    'force',
    'channel-policy',
  ],
  [
    'the default',
    { defaultInstallMode: 'optional' },
    '1.3.0',
    '1.4.0',
    'optional',
    'channel-policy',
  ],
  [
    'the version, under another spelling',
    { versions: { 'v1.4.0': { installMode: 'optional' } } },
    '1.3.0',
    '1.4.0',
    'optional',
    'version-policy',
  ],
  [
    'a mistake in the version',
    { versions: { '1.4.0': { installMode: 'opt' } }, installMode: 'optional' },
    '1.3.0',
    '1.4.0',
    'force',
    'version-policy',
  ],
  [
    'the minimum before all modes',
    { minimumSupportedVersion: '1.4.0', versions: { '1.4.1': { installMode: 'optional' } } },
    '1.4.0-beta.2',
    '1.4.1',
    'force',
    below,
  ],
  [
    'the lower minimum of the version',
    {
      minimumSupportedVersion: '2.0.0',
      installMode: 'optional',
      versions: { '2.1.0': { minimumSupportedVersion: '1.0.0' } },
    },
    '1.5.0',
    '2.1.0',
    'optional',
    'channel-policy',
  ],
  ['a list of versions', { versions: ['1.4.0'] }, '1.3.0', '1.4.0', 'force', 'channel-policy'],
])('%s decides', (_case, policy, appVersion, updateVersion, installMode, reason) => {
  const decision = decideUpdatePolicy({ appVersion, updateVersion, policy });
  expect(decision).toMatchObject({ installMode, reason });
});

test('texts of a version override those of its channel', () => {
  const policy = {
    message: 'Of the channel',
    minimumSupportedVersion: '1.0.0',
    versions: { '1.4.0': { message: 'Of the version' } },
  };
  const decide = (updateVersion: string) =>
    decideUpdatePolicy({ appVersion: '1.3.0', updateVersion, policy });
  expect(decide('1.4.0')).toMatchObject({
    message: 'Of the version',
    minimumSupportedVersion: '1.0.0',
  });
  // No entry matches 1.4.1, so the channel's text remains.
  expect(decide('1.4.1').message).toBe('Of the channel');
  expect(decideUpdatePolicy({ appVersion: '1', updateVersion: '2' })).toMatchObject({
    message: '',
    minimumSupportedVersion: null,
  });
});
