/*
 * Sends tool calls through the real dispatcher and checks the drafts, statuses and error texts
 * that come back. The helper `dispatch` numbers the calls and supplies a default context. Calls in
 * one `dispatch` share a turn, so a later call can refer to a draft of an earlier one, while calls
 * in separate dispatches have just the saved strategies in common. The strategy tests save to the
 * lab's data folder and don't delete afterwards. A new test therefore needs a strategy name of its
 * own, or its draft may revise the strategy of another test.
 */
import { readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import {
  clearDeployment,
  getPythonStrategy,
  savePythonStrategy,
  setDeployment,
} from '../../python_strategy_lab';
import type { StrategyLabResult, StrategyRunDraft } from '../../shared/copilot-messages';
import type { CopilotToolName } from '../turns';
import { dispatchWatchlistCopilotToolCalls } from './dispatcher';
import { dataRoot } from '../../../tests/helpers/own-data-root';

/**
 * The parameter `*_` takes whatever arguments the lab passes, so this loads wherever a test needs
 * code but isn't about it.
 */
const code = 'def evaluate(*_): pass';
const generatedAt = '2026-03-02T15:00:00.000Z';
/**
 * The lower-case symbol makes the tests prove normalization too: drafts must say SOXL.
 */
const selected = { selectedSymbol: 'soxl', chart: { barSize: '5 mins' } };

type Call = [name: CopilotToolName, args: Record<string, unknown>];

/**
 * Ids follow the position, `c0`, `c1` and so on, so that results can be matched to calls. Pass
 * `{}` as the context to test a turn without a symbol on screen.
 */
function dispatch(calls: Call[], context: Record<string, unknown> = selected) {
  const toolCalls = calls.map(([name, args], index) => ({
    id: `c${index}`,
    name,
    arguments: args,
  }));
  return dispatchWatchlistCopilotToolCalls({ toolCalls, context, generatedAt });
}

/**
 * Complete except for the symbol, which comes from the context. Blanking the title, summary or
 * code makes the draft unready.
 */
const alert = {
  title: 'Breakout',
  triggerSummary: 'Closes above 10',
  code: 'exports.evaluate = () => ({});',
  readyToConfirm: true,
};
const draftAlert = async (changes: object) =>
  (await dispatch([['create_informational_alert_draft', { ...alert, ...changes }]])).alertDraft;

test('alert drafts default to the chart on screen, and drop conditions on the symbol', async () => {
  // The first condition merely repeats the symbol and is dropped. The second is kept, without its
  // outer spaces.
  const requiredConditions = ['The selected symbol must be SOXL', ' 1m close above 10 '];
  expect(await draftAlert({ requiredConditions, title: 't'.repeat(200) })).toMatchObject({
    symbol: 'SOXL',
    title: 't'.repeat(120),
    timeframe: '5 mins',
    requiredConditions: ['1m close above 10'],
    readyToConfirm: true,
  });
  // The blank title is replaced for display, but readiness looks at what the agent gave, so its
  // `readyToConfirm: true` doesn't count.
  expect(await draftAlert({ title: ' ' })).toMatchObject({
    title: 'SOXL Copilot Alert',
    readyToConfirm: false,
  });
});

// A bare date lasts until the next midnight in New York. For 6 March that is 05:00 UTC on the 7th,
// in winter time. For 8 March it is 04:00 UTC on the 9th, as the clocks have gone forward by then.
// A text with a time is only trimmed, and one without a four-digit year gives null.
test.each([
  ['2026-03-06', '2026-03-07T05:00:00.000Z'],
  // DST starts on this day.
  ['2026-03-08', '2026-03-09T04:00:00.000Z'],
  ['July 3, 2026', '2026-07-04T04:00:00.000Z'],
  [' 2026-03-06T16:00:00-05:00 ', '2026-03-06T16:00:00-05:00'],
  ['tomorrow', null],
  ['March 6', null],
])('the alert expiry %j becomes %s', async (expiresAt, expected) => {
  // A failed call would give undefined here, not null, so the null rows also prove that the alert
  // was drafted without an expiry.
  expect((await draftAlert({ expiresAt }))?.expiresAt).toBe(expected);
});

/**
 * Quantity is text and the average cost is missing, as agents may send them. The draft gets the
 * number 10, and takes the price 12.5 as its cost.
 */
const row = { symbol: 'aapl', quantity: '10', averageCost: null, price: 12.5 };

// A `readyToConfirm` of null doesn't hold a complete import back, but false does. True can't make
// up for a missing value: one row without a quantity, or a null balance, still needs review. A
// balance of 0 is a value, so it is ready.
test.each<[...Call, string]>([
  ['draft_simulation_portfolio_import', { positions: [row], readyToConfirm: null }, 'ready'],
  [
    'draft_simulation_portfolio_import',
    { positions: [row], readyToConfirm: false },
    'needs_review',
  ],
  [
    'draft_simulation_portfolio_import',
    { positions: [row, { ...row, quantity: '' }], readyToConfirm: true },
    'needs_review',
  ],
  ['draft_simulation_portfolio_import', { cashBalance: 5 }, 'needs_review'],
  ['remove_simulation_portfolio_positions', { symbols: ['$'] }, 'needs_review'],
  ['set_simulation_cash', { cashBalance: null, readyToConfirm: true }, 'needs_review'],
  [
    'set_simulation_cash',
    { portfolioCashDraft: { cashBalance: 0, readyToConfirm: false } },
    'ready',
  ],
])('%s with %j returns the status %s', async (name, args, status) => {
  expect((await dispatch([[name, args]])).toolResults[0]?.status).toBe(status);
});

// "1 Week" becomes "1week", an alias of 5D. "1 min" is no alias and falls back to 1M, one month. A
// null timeframe is skipped, so that the period "ytd" counts.
test.each([
  [{ timeframe: '1 Week' }, 'SOXL 5D'],
  [{ timeframe: '1 min', symbol: 'brk.b' }, 'BRK.B 1M'],
  [{ timeframe: null, period: 'ytd' }, 'SOXL YTD'],
])('render_chart with %j is labeled %s', async (args, label) => {
  expect((await dispatch([['render_chart', args]])).chartRequest?.label).toBe(label);
});

// The empty array and the 5 are truthy, so they are taken as the nested draft and rejected, rather
// than passed over for the outer arguments.
test.each<[...Call, string]>([
  [
    'create_informational_alert_draft',
    { alertDraft: [] },
    'Alert draft arguments were not usable.',
  ],
  ['set_simulation_cash', { portfolioCashDraft: 5 }, 'Cash draft arguments were not usable.'],
  ['render_chart', {}, 'Chart request is missing a symbol.'],
  ['create_strategy_draft', { code: ' ' }, 'Strategy draft code is required.'],
  ['create_strategy_draft', { code, id: '../x' }, 'Invalid strategy id "../x".'],
  ['deploy_strategy', {}, 'Strategy id is required to deploy.'],
  ['deploy_strategy', { id: 'none' }, 'Strategy not found.'],
  ['undeploy_strategy', {}, 'Strategy id is required to stop deployment.'],
  ['undeploy_strategy', { strategyId: 'none' }, 'Strategy was not found.'],
])('%s with %j fails: %s', async (name, args, error) => {
  // The empty context matters to `render_chart`, which would otherwise chart the selected symbol.
  // Without any card, the intent stays at "question".
  expect(await dispatch([[name, args]], {})).toMatchObject({
    portfolioIntent: 'question',
    toolResults: [
      { status: 'failed', artifact: null, error: expect.stringContaining(error) as string },
    ],
  });
});

test('a failed call keeps earlier results, and later calls still run', async () => {
  const result = await dispatch([
    ['create_informational_alert_draft', alert],
    ['create_informational_alert_draft', { ...alert, title: 'Bad', code: 'fetch("x")' }],
    ['draft_simulation_portfolio_import', { positions: [row] }],
    ['set_simulation_cash', { cashBalance: 5 }],
  ]);
  // The failed second alert yields no card, so the first remains the last one. Both portfolio
  // drafts are returned, but the intent follows the later, the cash draft.
  expect(result).toMatchObject({
    alertDraft: { title: 'Breakout' },
    portfolioIntent: 'set_cash',
    portfolioImportDraft: { positions: [{ symbol: 'AAPL', quantity: 10, averageCost: 12.5 }] },
    toolResults: [
      { toolCallId: 'c0', artifact: { type: 'alertDraft', draft: result.alertDraft } },
      { toolCallId: 'c1', error: 'Network access is not allowed inside alert code.' },
      { status: 'ready' },
      { status: 'ready' },
    ],
  });
});

test('create_strategy_draft revises the strategy of the same id, or of the same name and symbol', async () => {
  // The second draft matches the first by name, ignoring case. The third matches by id and leaves
  // the name, code and symbol to the saved strategy. The fourth has the same name but another
  // symbol, so it is a new strategy, and as `gap-fade` is taken it becomes `gap-fade-2`. Both
  // Hebrew names shorten to `soxl`, so the second of them gets `soxl-2`.
  const drafts: [name: string, args?: object][] = [
    ['Gap Fade', { paramsJson: '{"length": 3, "position_notional": 5000}', description: 'Fades.' }],
    ['gap fade', { paramsJson: '{"length": 4}' }],
    ['', { id: 'gap-fade', code: null, symbol: null, barSize: '5 mins' }],
    ['Gap Fade', { symbol: 'NVDA' }],
    ['Other', { id: 'own-id' }],
    // Hebrew letters are no part of an id, so different names can share one.
    ['פריצה SOXL'],
    ['היפוך SOXL'],
  ];
  // The row's arguments come last, so that the third draft can replace the default code with null.
  const { toolResults } = await dispatch(
    drafts.map(([strategyName, args]) => [
      'create_strategy_draft',
      { strategyName, code, ...args },
    ]),
  );
  const saved = toolResults.map(({ artifact }) => {
    const { change, strategy } = (artifact as { result: StrategyLabResult }).result;
    return `${change} ${strategy.id}: ${strategy.name}, ${strategy.symbol}`;
  });
  expect(saved).toEqual([
    'created gap-fade: Gap Fade, SOXL',
    'updated gap-fade: gap fade, SOXL',
    'updated gap-fade: gap fade, SOXL',
    'created gap-fade-2: Gap Fade, NVDA',
    'created own-id: Other, SOXL',
    'created soxl: פריצה SOXL, SOXL',
    'created soxl-2: היפוך SOXL, SOXL',
  ]);
  // Shows what survives two revisions: the description and `position_notional` of the first draft,
  // the length 4 of the second, and code although the third sent none.
  expect(getPythonStrategy('gap-fade')).toMatchObject({
    code,
    barSize: '5 mins',
    description: 'Fades.',
    params: { length: 4, position_notional: 5000 },
  });
});

// The fence goes, but the line break before its end stays. The other two fail while the code is
// loaded, which happens before anything is saved.
test.each([
  ['```python\ndef evaluate(*_): pass\n```', 'def evaluate(*_): pass\n'],
  ['def evaluate(*_)\n  pass', /SyntaxError: .*line 1/],
  ['import pandas_', /No module named 'pandas_'.* standard library/],
])('create_strategy_draft checks the code %j as the lab does', async (given, expected) => {
  const draft = { strategyName: 'Checked', code: given };
  const { toolResults, strategyLabResult } = await dispatch([['create_strategy_draft', draft]]);
  if (typeof expected === 'string') {
    // Reads the file itself, to check the exact text that the lab has stored.
    const folder = path.join(dataRoot, 'data/python_strategies', strategyLabResult!.strategy.id);
    expect(readFileSync(path.join(folder, 'strategy.py'), 'utf8')).toBe(expected);
  } else {
    expect(toolResults).toMatchObject([{ error: expect.stringMatching(expected) as string }]);
  }
});

test('create_strategy_draft rejects CL=F instead of using the symbol on screen', async () => {
  // Normalizing leaves nothing of CL=F. The draft then keeps the raw text, which is how the error
  // can quote it.
  const { toolResults } = await dispatch([['create_strategy_draft', { code, symbol: 'CL=F' }]]);
  expect(toolResults).toMatchObject([{ status: 'failed', error: '"CL=F" is not a symbol.' }]);
});

test('proposes to change, start and stop a strategy that has run, and changes nothing itself', async () => {
  const draft = { strategyName: 'Dip', code, paramsJson: '{"length": 3}' };
  const chosen = { ignoreOpenPosition: true, sessionStart: '04:00', lookbackDays: 14 };
  await dispatch([['create_strategy_draft', draft]]);
  // Once a strategy has a deployment, `create_strategy_draft` returns a proposal instead of
  // saving.
  setDeployment('dip', chosen);
  const before = getPythonStrategy('dip');
  // The third call names no usable setting, so the earlier ones carry over. The fourth changes the
  // bar size, so the chosen 14 days of lookback are dropped, while the session start it names
  // replaces 04:00.
  const { toolResults } = await dispatch([
    ['create_strategy_draft', { id: 'dip', code: `${code}\n# Better`, description: 'Better.' }],
    ['undeploy_strategy', { strategyId: 'dip' }],
    ['deploy_strategy', { strategyId: 'dip', evaluateEverySecs: 0, sessionStart: null }],
    ['deploy_strategy', { strategyId: 'dip', barSize: '1 day', sessionStart: '07:00' }],
  ]);
  const revision = { id: 'dip', name: 'Dip', params: { length: 3 }, description: 'Better.' };
  expect(toolResults.map(({ artifact }) => artifact)).toMatchObject([
    { draft: { action: 'change', strategy: revision, revision } },
    { draft: { action: 'stop', strategy: { id: 'dip' } } },
    { draft: { action: 'start', strategy: { id: 'dip' }, deployment: chosen } },
    { draft: { deployment: { ...chosen, lookbackDays: undefined, sessionStart: '07:00' } } },
  ]);
  expect(getPythonStrategy('dip')).toEqual(before);
  // Stopping keeps the strategy, so the error can still name it, unlike the one for an unknown id.
  clearDeployment('dip');
  expect((await dispatch([['undeploy_strategy', { id: 'dip' }]])).toolResults).toMatchObject([
    { status: 'failed', error: '"Dip" isn\'t running.' },
  ]);
});

test('a proposed change overwrites nothing that has changed since', async () => {
  await dispatch([['create_strategy_draft', { strategyName: 'Old', code }]]);
  setDeployment('old', {});
  const change = { id: 'old', code: `${code}\n# Better` };
  const { toolResults } = await dispatch([['create_strategy_draft', change]]);
  const { revision } = (toolResults[0]!.artifact as { draft: StrategyRunDraft }).draft;
  // The stop alone doesn't make the proposal outdated, so the save on the next line succeeds.
  clearDeployment('old');
  savePythonStrategy(revision!);
  expect(getPythonStrategy('old')).toMatchObject(change);
  // The second edit restores the original code and differs from the version that the proposal was
  // based on in its params alone. That must be enough to reject it.
  for (const edit of [{ code: `${code}\n# Mine` }, { code, params: { length: 5 } }]) {
    savePythonStrategy({ id: 'old', ...edit });
    expect(() => savePythonStrategy(revision!)).toThrow('"Old" has changed since');
    expect(getPythonStrategy('old')).toMatchObject(edit);
  }
});

test('a proposed start undoes nothing that the user has set since, nor a stop', async () => {
  await dispatch([['create_strategy_draft', { strategyName: 'Twice', code }]]);
  const propose = async () => {
    const { toolResults } = await dispatch([['deploy_strategy', { strategyId: 'twice' }]]);
    return (toolResults[0]!.artifact as { draft: StrategyRunDraft }).draft.deployment;
  };
  // Made before the first start, so its `revises` is an empty string, which no longer fits once
  // the user has activated the strategy.
  const outdated = await propose();
  setDeployment('twice', { ignoreOpenPosition: true });
  // The first round tries the outdated proposal on a running strategy, the second on the one
  // stopped at the end of the first round. A proposal made after the stop works.
  for (const active of [true, false]) {
    expect(() => setDeployment('twice', outdated)).toThrow('"Twice" has been activated since');
    expect(getPythonStrategy('twice')?.deployment).toMatchObject({
      ignoreOpenPosition: true,
      active,
    });
    clearDeployment('twice');
  }
  expect(setDeployment('twice', await propose()).deployment).toMatchObject({ active: true });
});

test('proposes to start the draft of the same turn, whatever id the agent guesses', async () => {
  const onGold = { code, symbol: 'GOLD' };
  await dispatch([['create_strategy_draft', { strategyName: 'Dig', ...onGold }]]);
  setDeployment('dig', {});
  // The second Dig is for AMD, so it gets an id other than `dig`. "dig-amd" is neither that id nor
  // the short form of a drafted name, so it isn't found. "wash" is the short form of Wash, and
  // leads to `gold-washing`. Dig already runs on GOLD, so it is listed beside it.
  const { toolResults } = await dispatch([
    ['create_strategy_draft', { strategyName: 'Dig', code, symbol: 'AMD' }],
    ['create_strategy_draft', { strategyName: 'Wash', ...onGold, id: 'gold-washing' }],
    ['deploy_strategy', { strategyId: 'dig-amd' }],
    ['deploy_strategy', { strategyId: 'wash' }],
  ]);
  expect(toolResults.slice(2)).toMatchObject([
    { error: 'Strategy not found.' },
    { artifact: { draft: { strategy: { id: 'gold-washing' }, runningBeside: ['Dig'] } } },
  ]);
});

test.each([
  ['BTC', 'BTC-USD'],
  ['', 'BTC-USD'],
  ['btc/usd', 'BTC-USD'],
  ['ETH', 'ETH'],
  ['GOLD', 'GOLD'],
])('with BTC-USD on screen, the symbol %j means %s', async (symbol, expected) => {
  // ETH-USD stands before ETH, which proves that an exact match wins over a pair, whatever their
  // order.
  const watchlist = [{ symbol: 'ETH-USD' }, { symbol: 'ETH' }, { symbol: 'BTC-USD' }];
  const context = { selectedSymbol: 'BTC-USD', watchlist };
  expect((await dispatch([['render_chart', { symbol }]], context)).chartRequest?.symbol).toBe(
    expected,
  );
});
