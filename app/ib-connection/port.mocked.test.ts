/*
 * Tests which account the port finder accepts, when it saves a port and when it searches at all.
 * The mocked `detectIBPort` looks up accounts in `listening` and passes them to the finder's own
 * `accepts`, so the real selection rules run without a network. `asked` collects the searches and
 * `saved` the saved ports, while `now` is a clock that the tests set by hand. The last account is
 * kept in a file, so calling `start` again acts as a restart.
 */
import { rmSync } from 'node:fs';
import { beforeEach, expect, test, vi } from 'vitest';
import { resolveRuntimeDataPath } from '../python-runtime';
import { createIbPortFinder, type IbPortFinder } from './port';
import { detectIBPort, type IbDiscovery } from './port-detection';

vi.mock('./port-detection');

/**
 * The whole text serves as the account's id, so `paper` and `other paper` share a trading mode but
 * are different accounts.
 */
type Account = 'paper' | 'live' | 'other paper' | 'other live';
/** The account that answers on each local port. */
let listening: Record<number, Account>;
let asked: number[][];
let saved: number[];
let now: number;
let finder: IbPortFinder;
const file = resolveRuntimeDataPath('last-account.json');
/** Called while a search is running. */
let meanwhile: () => void;

const warnings = vi.spyOn(console, 'warn').mockImplementation(() => undefined);

beforeEach(() => {
  vi.spyOn(console, 'info').mockImplementation(() => undefined);
  warnings.mockClear();
  for (const name of ['IB_PORT', 'IB_PORT_DEFAULT', 'IB_TRADING_MODE']) vi.stubEnv(name, '');
  vi.stubEnv('BROKER_PROFILE', 'ib');
  [listening, asked, saved, now, meanwhile] = [{}, [], [], 0, () => undefined];
  vi.mocked(detectIBPort).mockImplementation(
    async ({ preferredPort, accepts }): Promise<IbDiscovery> => {
      const attemptedPorts = [...new Set([preferredPort, 7497, 7496, 4002, 4001])];
      asked.push(attemptedPorts);
      const answers = attemptedPorts.flatMap((port) => {
        const account = listening[port];
        // Drops `other `, because the finder reads the trading mode from this text: `other live`
        // becomes `live account`.
        const sample = `${account?.replace('other ', '')} account`;
        return account ? [{ success: true as const, port, attemptedPorts, sample, account }] : [];
      });
      // Runs after the finder has read its settings and before it gets a result, so a test can
      // change them in between.
      meanwhile();
      // Asks in port order and stops at the first accepted account, as the real search does.
      // Refused ones before it may become the other port.
      const found = answers.find(accepts);
      return found ?? { success: false, attemptedPorts, error: 'Nobody is there.' };
    },
  );
  // Must come before `start`, since the finder reads the file once, when it is created.
  rmSync(file, { force: true });
  start();
});

function start(): void {
  finder = createIbPortFinder({
    save(port) {
      saved.push(port);
      // Later searches read the port from the environment, so a save has to show up there.
      vi.stubEnv('IB_PORT', String(port));
    },
    file,
    now: () => now,
  });
}

// No account is remembered here, so the port and mode decide. Port 7497 implies paper: live on
// 7496 is refused and paper on 4002 taken. Port 5000 implies no mode, so any account will do. An
// account on the configured port itself is accepted even against the mode, as with 7496, `paper`
// and a live account there.
test.each<[string, string, typeof listening, number | null]>([
  // Settings, accounts by port, result
  ['7497', '', { 7496: 'live', 4001: 'live' }, null],
  ['7497', '', { 7496: 'live', 4002: 'paper' }, 4002],
  ['4002', '', { 7497: 'live' }, null],
  ['4002', '', { 7497: 'live', 4001: 'live' }, null],
  ['7497', 'live', { 7496: 'live' }, 7496],
  ['7496', 'Paper', { 4001: 'live' }, null],
  ['7496', 'paper', { 7496: 'live', 7497: 'paper' }, 7496],
  ['7496', '', { 4001: 'live' }, 4001],
  ['7496', '', { 7497: 'paper', 4002: 'paper' }, null],
  ['', 'live', { 7497: 'paper', 4001: 'live' }, 4001],
  ['5000', '', { 7496: 'live' }, 7496],
  ['', '', { 7496: 'live' }, 7496],
])('configured port "%s", mode "%s", accounts %j: uses %s', async (port, mode, found, expected) => {
  vi.stubEnv('IB_PORT', port);
  vi.stubEnv('IB_TRADING_MODE', mode);
  listening = found;
  expect(await finder.find()).toBe(expected);
  expect(saved).toEqual(expected === null || expected === Number(port) ? [] : [expected]);
});

test('accepts only a paper account until the user has chosen a broker', async () => {
  vi.stubEnv('BROKER_PROFILE', '');
  listening = { 7497: 'live', 4001: 'live' };
  expect(await finder.find()).toBe(null);
  // The clock stands still, so without this the pause after the failure would return null again.
  finder.forgetFailure();
  listening = { 7497: 'live', 4002: 'paper' };
  expect(await finder.find()).toBe(4002);
  expect(saved).toEqual([4002]);
});

test.each<[Account, typeof listening, number]>([
  ['paper', { 7496: 'live', 7497: 'other paper' }, 4002],
  ['live', { 7497: 'paper', 7496: 'other live' }, 4001],
])(
  'after a restart, follows a %s account to another port, but takes no other one',
  async (account, others, port) => {
    vi.stubEnv('IB_PORT', '5000');
    listening = { 5000: account };
    expect(await finder.find()).toBe(5000);
    // The new finder knows the account only from the file.
    start();
    listening = others;
    expect(await finder.find()).toBe(null);
    expect(process.env['IB_PORT']).toBe('5000');
    // The first refused port is kept: 5000 is silent, so it is 7497 in both cases.
    expect(listening).toHaveProperty(String(finder.getOtherPort()));
    finder.forgetFailure();
    listening = { ...others, [port]: account };
    expect(await finder.find()).toBe(port);
    expect(finder.getOtherPort()).toBe(null);
  },
);

test('waits at the port that the user has chosen, and takes any account once none is set', async () => {
  vi.stubEnv('IB_PORT', '7497');
  listening = { 7497: 'paper' };
  expect(await finder.find()).toBe(7497);
  // Its Gateway is slow to start.
  vi.stubEnv('IB_PORT', '5000');
  // Even the remembered account on 7497 is refused: it was last seen on another port than the one
  // now set, so only 5000 counts.
  listening = { 7497: 'paper', 7496: 'live', 4002: 'other paper' };
  expect(await finder.find()).toBe(null);
  finder.forgetFailure();
  vi.stubEnv('IB_PORT', '');
  listening = { 4002: 'other paper' };
  expect(await finder.find()).toBe(4002);
});

test('saves the default port if none was set', async () => {
  listening = { 7497: 'paper' };
  expect(await finder.find()).toBe(7497);
  // The first save has set the port, so finding it again saves nothing.
  expect(await finder.find()).toBe(7497);
  expect(saved).toEqual([7497]);
});

test('shares concurrent searches, and pauses after a failed one', async () => {
  vi.stubEnv('IB_PORT', '7497');
  expect(await Promise.all([finder.find(), finder.find()])).toEqual([null, null]);
  expect(warnings.mock.lastCall).toEqual([
    '[IB Service]',
    'Port auto-detect found no IBKR API (tried 7497, 7496, 4002, 4001). Using configured port 7497.',
  ]);
  listening = { 7497: 'paper' };
  now = 29_999;
  expect(await finder.find()).toBe(null);
  // One search in total: the two concurrent calls shared it, and the call at 29,999 ms fell within
  // the pause of 30,000 ms.
  expect(asked).toHaveLength(1);
  now = 30_000;
  expect(await finder.find()).toBe(7497);

  listening = {};
  await finder.find();
  listening = { 7497: 'paper' };
  finder.forgetFailure();
  expect(await finder.find()).toBe(7497);

  vi.stubEnv('IB_PORT', '70000');
  expect(await finder.find()).toBe(null);
  vi.stubEnv('IB_PORT', '7497');
  // The invalid port made the search fail, which starts the pause as well, so the valid port isn't
  // tried yet.
  expect(await finder.find()).toBe(null);
});

test('ignores the result of a search for outdated settings', async () => {
  vi.stubEnv('IB_PORT', '7496');
  listening = { 4001: 'live', 7497: 'paper' };
  vi.stubEnv('IB_TRADING_MODE', 'live');
  // The first search accepts 4001 for the old settings. As the connection now differs, that result
  // is dropped and a second search takes 7497, the configured port, which needs no saving.
  meanwhile = () => vi.stubEnv('IB_PORT', '7497');
  expect(await finder.find()).toBe(7497);
  expect(saved).toEqual([]);
});
