/*
 * Checks the life of a direction prediction: how seen prices decide it, how a request stores it
 * and how failures are reported. The first suite feeds fixed samples and bars straight into
 * `resolvePrediction` with an explicit time. The second runs requests and resolving against a real
 * desk, with the API methods replaced by spies, and reads results back through the same finders
 * that look up the current choices. Both share one reply whose times derive from `start`, so an
 * offset in seconds means the same everywhere.
 */
import { beforeEach, describe, expect, it, test, vi } from 'vitest';
import type { DirectionPredictionReply } from '../../../shared/direction-predictions';
import type { MarketBar } from '../../../shared/market-bars';
import type { OhlcData } from '../../../shared/ohlc-data';
import { ApiRequestError, tradingApi } from '../../foundation/api';
import type { Translate } from '../../foundation/i18n';
import { createDesk, type Desk } from '../desk/desk';
import type { PendingPrediction } from '../types';
import {
  findShownPredictions,
  findShownRequest,
  requestDirectionPredictions,
} from './request-predictions';
import {
  resolvePrediction,
  resolveDirectionPredictions,
  type SeenPrices,
} from './resolve-predictions';

/**
 * Twenty seconds past a full minute on purpose, so that the bar of that minute begins before the
 * prediction and the next ones after it.
 */
const start = Date.parse('2026-03-02T15:00:20.000Z');
const timeAt = (seconds: number) => new Date(start + seconds * 1000).toISOString();

/**
 * The targets are 0.5 percent either side of the reference 100, so a high of 100.5 or a low of
 * 99.5 counts as a touch. Tests spread this object and override single fields.
 */
const reply: DirectionPredictionReply = {
  success: true,
  symbol: 'SPY',
  provider: 'codex',
  model: 'm',
  language: 'en',
  contextMode: 'bars_only_ohlcv',
  generatedAt: timeAt(0),
  horizonMinutes: 5,
  targetPercent: 0.5,
  referencePrice: 100,
  upTargetPrice: 100.5,
  downTargetPrice: 99.5,
  verdict: 'up_first',
  probabilities: { upFirst: 60, downFirst: 30, noEdge: 10 },
  summaryText: 'Up.',
  evidenceLines: [],
};

/** A one-minute bar. The prediction is made 20 seconds into the bar at second 0. */
const bar = (seconds: number, [high, low, close]: number[]): MarketBar => ({
  date: timeAt(seconds - 20),
  open: 100,
  high: high!,
  low: low!,
  close: close!,
  volume: 1,
});
/**
 * Its range of 99 to 101 passes both targets, but it starts 20 seconds before the prediction. If
 * `resolvePrediction` counted it, the cases that expect no touch would fail.
 */
const quiet = bar(0, [101, 99, 100]);

describe('resolvePrediction', () => {
  // Open for 300 seconds, which matches the five-minute horizon of `reply`.
  const pending: PendingPrediction = {
    status: 'pending',
    predictionId: 'p',
    createdAt: timeAt(0),
    expiresAt: timeAt(300),
    expiresAtEt: null,
    secondsRemaining: 300,
  };
  const samples = (...points: [number, number][]) =>
    points.map(([seconds, price]) => ({ timestamp: start + seconds * 1000, price }));

  // In the two cases where the last bar touches both targets, only its close differs. The bar
  // before closes at 100.1, so a close of 100.2 means up and 100 means down. The count of 3 is the
  // starting point plus two bars, as the quiet bar is left out. In the last case the bar at 105
  // starts 340 seconds in, after the expiry at 300, so the highest price stays 100.3.
  test.each<[string, Partial<SeenPrices>, number, object | null]>([
    ['pending without a touch', { samples: samples([10, 100.2]), bars: [quiet] }, 20, null],
    [
      'up when a price passes the upper target',
      { samples: samples([-5, 99], [30, 100.4], [120, 100.6], [130, 99]) },
      140,
      { actualVerdict: 'up_first', matched: true, firstTouchPrice: 100.6, elapsedMs: 120_000 },
    ],
    [
      'up when a rising bar touches both targets',
      { bars: [quiet, bar(60, [100.3, 99.9, 100.1]), bar(120, [100.6, 99.4, 100.2])] },
      150,
      { actualVerdict: 'up_first', firstTouchPrice: 100.6, sampledPointCount: 3 },
    ],
    [
      'down when a falling bar touches both targets',
      { bars: [quiet, bar(60, [100.3, 99.9, 100.1]), bar(120, [100.6, 99.4, 100])] },
      150,
      { actualVerdict: 'down_first', matched: false, firstTouchPrice: 99.4 },
    ],
    [
      'no edge when no bar touches a target until expiry',
      { bars: [quiet, bar(60, [100.3, 99.9, 100.1]), bar(360, [105, 105, 105])] },
      400,
      {
        actualVerdict: 'no_edge',
        matched: false,
        resolvedAt: timeAt(400),
        priceAtResolution: 100.1,
        maxSeenPrice: 100.3,
        firstTouchAt: null,
      },
    ],
  ])('%s', (_case, seen, seconds, expected) => {
    const now = start + seconds * 1000;
    // Each case names only the prices it needs; the other source stays empty.
    const resolved = resolvePrediction(reply, pending, { samples: [], bars: [], ...seen }, now);
    if (expected) expect(resolved).toMatchObject({ ...expected, status: 'resolved' });
    else expect(resolved).toBeNull();
  });
});

describe('requestDirectionPredictions', () => {
  // Returns the key itself, so the tests can expect message keys instead of translated text.
  const t = ((key: string) => key) as Translate;
  let desk: Desk;
  const generate = vi.spyOn(tradingApi, 'generateAiDirectionPrediction');

  beforeEach(() => {
    generate.mockReset();
    vi.spyOn(console, 'error').mockReturnValue();
    // Answers the same list for whatever key is read, which leaves SPY as the symbol the tests
    // start with.
    vi.stubGlobal('localStorage', { getItem: () => '["SPY"]', setItem: () => undefined });
    desk = createDesk();
    // Written as 0.50 to show that the text still leads to the number 0.5 in the request and in
    // the prediction's key.
    desk.direction.set({ provider: 'both', targetPercent: '0.50' });
  });
  const requestOf = (symbol: string) => findShownRequest(desk.direction.get(), symbol);
  const shown = () =>
    findShownPredictions(desk.direction.get(), desk.list.get().selectedSymbol, 'en').map(
      ({ provider }) => provider,
    );

  it('stores each prediction until the price resolves it', async () => {
    generate.mockImplementation(async ({ provider = 'codex' }) => ({ ...reply, provider }));
    await requestDirectionPredictions(desk, 'en', t);
    // The second call belongs to claude, because `both` expands to codex first.
    expect(generate.mock.calls[1]).toMatchObject([
      { symbol: 'SPY', provider: 'claude', targetPercent: 0.5, contextMode: 'bars_only_ohlcv' },
    ]);
    expect(requestOf('SPY')).toEqual({ loading: false, failure: null });
    expect(shown()).toEqual(['codex', 'claude']);

    // The horizon is part of the key, so nothing is shown for 10 minutes. The two predictions stay
    // stored under 5 minutes and must still be resolved.
    desk.direction.set({ horizonMinutes: 10 });
    expect(shown()).toEqual([]);
    // One second after creation and below 99.5, so it is a touch of the lower target for both
    // predictions.
    desk.recentPrices.set('SPY', [{ timestamp: start + 1000, price: 99 }]);
    await resolveDirectionPredictions(desk);
    const decided = Object.values(desk.direction.get().predictions);
    expect(decided.map((one) => one.realtimeResolution)).toMatchObject([
      { status: 'resolved', actualVerdict: 'down_first' },
      { status: 'resolved', actualVerdict: 'down_first' },
    ]);
    // The time part is the first 14 digits of `generatedAt`, which cuts off the milliseconds.
    expect(decided[0]!.realtimeResolution!.predictionId).toMatch(
      /^SPY-codex-5m-0\.5pct-20260302150020-[a-z0-9]{6}$/,
    );
  });

  it.each([
    ['no touch', [quiet, bar(60, [100.3, 99.9, 100.1])], 'no_edge'],
    ['a touch between live prices', [quiet, bar(60, [100.6, 99.9, 100.1])], 'up_first'],
    ['no bars available', null, 'no_edge'],
  ])('resolves at expiry while another symbol is selected: %s', async (_, data, actualVerdict) => {
    vi.spyOn(console, 'warn').mockReturnValue();
    const readDay = vi.spyOn(tradingApi, 'getTradingMonitorOhlc').mockReset();
    if (data) readDay.mockResolvedValue({ success: true, data } as OhlcData);
    else readDay.mockRejectedValue(new Error('No connection'));
    generate.mockResolvedValue(reply);
    desk.direction.set({ provider: 'codex' });
    await requestDirectionPredictions(desk, 'en', t);
    // With another symbol selected, the desk's own minute bars are not used for SPY, so the bars
    // must be requested.
    desk.list.set({ selectedSymbol: 'QQQ' });
    // The second call finds the prediction's id among those loading and returns, hence the single
    // request expected below. The clock is not faked: `no_edge` relies on the present being later
    // than the expiry.
    await Promise.all([resolveDirectionPredictions(desk), resolveDirectionPredictions(desk)]);
    const [prediction] = findShownPredictions(desk.direction.get(), 'SPY', 'en');
    expect(prediction?.realtimeResolution).toMatchObject({ status: 'resolved', actualVerdict });
    expect(readDay.mock.calls).toMatchObject([['SPY', '2026-03-02', { barSize: '1 min' }]]);
  });

  it('shows the successful prediction and an error if one agent fails', async () => {
    const body = { error: 'Failed', details: 'The tool ended.' };
    // The body's details take precedence over the error's own message, so "Bad gateway" does not
    // appear in the expected text.
    generate.mockImplementation(async ({ provider }) => {
      if (provider === 'claude') throw new ApiRequestError('Bad gateway', 502, body);
      return { ...reply, verdict: 'insufficient_data' };
    });
    await requestDirectionPredictions(desk, 'en', t);
    expect(requestOf('SPY').failure).toMatchObject({
      message: 'aiDirection.error.partial',
      httpStatus: 502,
      details: 'One provider failed while the other succeeded.\nHTTP 502\ndetails: The tool ended.',
    });
    const [codex] = findShownPredictions(desk.direction.get(), 'SPY', 'en');
    expect(codex).toMatchObject({ verdict: 'insufficient_data' });
    // Without a resolution the prediction is never tracked.
    expect(codex).not.toHaveProperty('realtimeResolution');
  });

  it('reports the first failure where it was requested, also after a look elsewhere', async () => {
    generate.mockRejectedValue(new Error('No connection'));
    await requestDirectionPredictions(desk, 'en', t);
    expect(requestOf('SPY').failure).toMatchObject({
      message: 'aiDirection.error.generateFailed',
      httpStatus: null,
      details: 'client: No connection',
    });
    const body = { error: 'Failed', code: 'AGENT_NOT_INSTALLED', values: { agent: 'Codex' } };
    generate.mockRejectedValue(new ApiRequestError('Failed', 500, body));
    await requestDirectionPredictions(desk, 'en', t);
    expect(requestOf('SPY').failure).toMatchObject({ details: 'AGENT_NOT_INSTALLED' });
    // Not awaited yet: the loading state is set before the first await, so it can be seen at once.
    // The result must land under SPY although QQQ is selected by then.
    const request = requestDirectionPredictions(desk, 'en', t);
    desk.list.set({ selectedSymbol: 'QQQ' });
    expect(requestOf('SPY').loading).toBe(true);
    expect(requestOf('QQQ').loading).toBe(false);
    await request;
    expect(requestOf('QQQ').failure).toBeNull();
    expect(requestOf('SPY').failure).not.toBeNull();
    desk.direction.set({ horizonMinutes: 10 });
    expect(requestOf('SPY').failure).toBeNull();
  });

  // `abc` and the empty text parse to NaN, while 0 and -1 fail the check for a number above 0. The
  // status 400 is set locally, without a call.
  test.each(['abc', '0', '-1', ''])('rejects the target %j', async (targetPercent) => {
    desk.direction.set({ targetPercent });
    await requestDirectionPredictions(desk, 'en', t);
    expect(generate).not.toHaveBeenCalled();
    expect(requestOf('SPY').failure).toMatchObject({ httpStatus: 400 });
  });
});
