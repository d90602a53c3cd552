/*
 * Tests the redaction of support texts and the queue that writes support data, with Firestore
 * replaced by a mock. The mocked `doc` returns its path, so each `setDoc` call records where it
 * would write and which fields. Fake timers drive the debounce delays. The session lives in the
 * module and outlasts a test, so clearing the user afterwards is part of the setup.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import * as data from './support-data';
import { normalizeSupportRoute, redactSupportText } from './redact-support-text';

/**
 * `vi.mock` is hoisted above the imports, so the mock its factory refers to has to be created by
 * `vi.hoisted`.
 */
const { setDoc } = vi.hoisted(() => ({ setDoc: vi.fn<(...args: unknown[]) => Promise<void>>() }));
vi.mock('../firebase', () => ({
  loadFirestore: () =>
    Promise.resolve({
      getFirestoreDb: () => 'documents',
      setDoc,
      // Standing for the document reference, the bare path becomes the first argument of `setDoc`,
      // which `writes` filters by.
      doc: (_documents: unknown, path: string) => path,
      serverTimestamp: () => 'now',
      deleteField: () => 'deleted',
    }),
}));

// An unquoted value ends at whitespace, a comma or a semicolon, so `;x` survives, while a quoted
// one such as `"two words"` goes as a whole. The last row has the word `token` without `:` or `=`
// after it and must stay as it is.
test.each([
  ['a\0b\r\nc\rd ', 'ab\nc\nd'],
  ['Authorization: Bearer abc.DEF-1==', 'Authorization: Bearer [redacted]'],
  ['API_KEY=x1, then', 'API_KEY: [redacted], then'],
  ['password:  hunter2', 'password: [redacted]'],
  ['{"password":"two words","a":1}', '{"password": [redacted],"a":1}'],
  [String.raw`{\"secretKey\":\"x\"}`, String.raw`{\"secretKey\": [redacted]}`],
  ['client_secret=abc;x', 'client_secret: [redacted];x'],
  ['ALPACA_API_KEY_ID=PKX1', 'ALPACA_API_KEY_ID: [redacted]'],
  ['Refused sk-proj-12345678_abcdef', 'Refused [redacted]'],
  ['Expired eyJhbGc.eyJzdWI.Qx-1_', 'Expired [redacted]'],
  ['The token is gone.', 'The token is gone.'],
])('redacts %j to %j', (text, expected) => {
  expect(redactSupportText(text)).toBe(expected);
});

test('normalizes a ticket’s route to a path, or "/" if it is none', () => {
  expect([' /chart?x=1 ', 'research/AAPL', null].map(normalizeSupportRoute)).toEqual([
    '/chart?x=1',
    '/',
    '/',
  ]);
});

describe('support data', () => {
  // Gives the fields of each write to exactly this path. The second `setDoc` of a sync, which goes
  // to the user's own document, is thereby left out.
  const writes = (document: string) =>
    setDoc.mock.calls.filter(([path]) => path === document).map(([, fields]) => fields);
  const profile = 'users/jo/diagnostics/profile';

  beforeEach(() => {
    vi.useFakeTimers();
    vi.stubGlobal('navigator', { platform: 'Linux' });
    // The reset also drops a rejection that an earlier test queued but didn't use up.
    setDoc.mockReset().mockResolvedValue();
  });
  afterEach(() => {
    // Cancels the session's timers and forgets its pending fields, so that the next test starts
    // without a user.
    data.setSupportDataUser(null);
    vi.useRealTimers();
    vi.unstubAllGlobals();
  });

  test('debounces changes into one write, and skips unchanged symbols', async () => {
    // Without a user there is no session, so this change is dropped rather than kept for later.
    data.queueWatchlistSummarySync(['EARLY']);
    data.setSupportDataUser({ uid: 'jo' });
    data.queueWatchlistSummarySync(['aapl']);
    await vi.advanceTimersByTimeAsync(500);
    // Comes 500 ms into the 900 ms delay and restarts it, so the single write happens at 1,400 ms.
    // Both spellings of AAPL merge, `a/b.c` becomes `AB.C`, and the symbol of 21 characters
    // exceeds the limit of 20.
    data.queueWatchlistSummarySync([{ symbol: ' aapl' }, 'AAPL', 'a/b.c', 'X'.repeat(21)]);
    await vi.advanceTimersByTimeAsync(900);
    // The same symbols in the same order give the same signature, so nothing is queued.
    data.queueWatchlistSummarySync(['AAPL', 'AB.C']);
    await vi.advanceTimersByTimeAsync(900);
    expect(writes(profile)).toEqual([
      expect.objectContaining({
        userId: 'jo',
        watchlist: expect.objectContaining({ symbols: ['AAPL', 'AB.C'], count: 2 }) as object,
        lastSyncedAt: 'now',
      }),
    ]);
  });

  test('retries a failed write, but only for the same user', async () => {
    vi.spyOn(console, 'warn').mockReturnValue();
    const failToWrite = async (symbol: string) => {
      // Rejects only the first `setDoc` of the sync; the second isn't reached, and the fields go
      // back to the pending ones.
      setDoc.mockRejectedValueOnce(new Error('offline'));
      data.queueWatchlistSummarySync([symbol]);
      await vi.advanceTimersByTimeAsync(900);
      setDoc.mockClear();
    };
    data.setSupportDataUser({ uid: 'jo' });
    await failToWrite('AAPL');
    // The same id keeps the session and its pending fields, and the profile is flushed at once.
    // That is why advancing by 0 ms, which just lets the promises settle, is enough.
    data.setSupportDataUser({ uid: 'jo' });
    await vi.advanceTimersByTimeAsync(0);
    expect(writes(profile)).toMatchObject([{ watchlist: { symbols: ['AAPL'] } }]);

    // Leaves TSLA pending in the session of `jo`. The change to `max` replaces that session, so
    // the symbol may turn up under neither user.
    await failToWrite('TSLA');
    data.setSupportDataUser({ uid: 'max' });
    data.queueWatchlistSummarySync(['NVDA']);
    await vi.advanceTimersByTimeAsync(900);
    expect(writes('users/max/diagnostics/profile')).toMatchObject([
      { userId: 'max', watchlist: { symbols: ['NVDA'] } },
    ]);
    expect(writes(profile)).toEqual([]);
  });

  test('stores a strategy’s metadata without its rules and code', async () => {
    data.setSupportDataUser({ uid: 'jo' });
    const code = 'export function evaluate() {}';
    const entry = { enabled: true, quantity: 100 };
    // Version 0 is falsy and becomes 1. The id is encoded for the path, `a.b/c` to `a%2Eb%2Fc`,
    // but stored unchanged as a field.
    data.queueStrategyMetadataSync({ id: 'a.b/c', version: 0, code, definition: { entry } });
    await vi.advanceTimersByTimeAsync(700);
    // `toEqual` compares the whole object, so a leaked `code` or `definition` would fail here.
    expect(writes('users/jo/strategyMetadata/a%2Eb%2Fc')).toEqual([
      {
        userId: 'jo',
        diagnosticSchemaVersion: 1,
        strategyId: 'a.b/c',
        name: 'Untitled Strategy',
        status: 'draft',
        symbols: [],
        runScope: 'current',
        executionMode: null,
        version: 1,
        createdAt: null,
        updatedAt: null,
        hasDefinition: true,
        hasReview: false,
        hasInfographic: false,
        parameterCount: 0,
        actionCount: 1,
        metadataUpdatedAt: expect.any(String) as string,
        deleted: false,
        lastSyncedAt: 'now',
      },
    ]);
  });
});
