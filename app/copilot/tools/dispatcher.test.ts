import { expect, test, vi } from 'vitest';
import type { CopilotToolName } from '../turns';
import { dispatchWatchlistCopilotToolCalls } from './dispatcher';

await vi.hoisted(() => import('../../../tests/helpers/own-data-root'));

const generatedAt = '2026-03-02T15:00:00.000Z';
const selected = { selectedSymbol: 'soxl', chart: { barSize: '5 mins' } };

type Call = [name: CopilotToolName, args: Record<string, unknown>];

function dispatch(calls: Call[], context: Record<string, unknown> = selected) {
  const toolCalls = calls.map(([name, args], index) => ({
    id: `c${index}`,
    name,
    arguments: args,
  }));
  return dispatchWatchlistCopilotToolCalls({ toolCalls, context, generatedAt });
}

const alert = {
  title: 'Breakout',
  triggerSummary: 'Closes above 10',
  code: 'exports.evaluate = () => ({});',
  readyToConfirm: true,
};
const draftAlert = (changes: object) =>
  dispatch([['create_informational_alert_draft', { ...alert, ...changes }]]).alertDraft;

test('alert drafts default to the chart on screen, and drop conditions on the symbol', () => {
  const requiredConditions = ['The selected symbol must be SOXL', ' 1m close above 10 '];
  expect(draftAlert({ requiredConditions, title: 't'.repeat(200) })).toMatchObject({
    symbol: 'SOXL',
    title: 't'.repeat(120),
    timeframe: '5 mins',
    requiredConditions: ['1m close above 10'],
    readyToConfirm: true,
  });
  expect(draftAlert({ title: ' ' })).toMatchObject({
    title: 'SOXL Copilot Alert',
    readyToConfirm: false,
  });
});

test.each([
  ['2026-03-06', '2026-03-07T05:00:00.000Z'],
  // DST starts on this day.
  ['2026-03-08', '2026-03-09T04:00:00.000Z'],
  ['July 3, 2026', '2026-07-04T04:00:00.000Z'],
  [' 2026-03-06T16:00:00-05:00 ', '2026-03-06T16:00:00-05:00'],
  ['tomorrow', null],
  ['March 6', null],
])('the alert expiry %j becomes %s', (expiresAt, expected) => {
  expect(draftAlert({ expiresAt })?.expiresAt).toBe(expected);
});

const row = { symbol: 'aapl', quantity: '10', averageCost: null, price: 12.5 };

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
])('%s with %j returns the status %s', (name, args, status) => {
  expect(dispatch([[name, args]]).toolResults[0]?.status).toBe(status);
});

test.each([
  [{ timeframe: '1 Week' }, 'SOXL 5D'],
  [{ timeframe: '1 min', symbol: 'brk.b' }, 'BRK.B 1M'],
  [{ timeframe: null, period: 'ytd' }, 'SOXL YTD'],
])('render_chart with %j is labeled %s', (args, label) => {
  expect(dispatch([['render_chart', args]]).chartRequest?.label).toBe(label);
});

test.each<[...Call, string]>([
  [
    'create_informational_alert_draft',
    { alertDraft: [] },
    'Alert draft arguments were not usable.',
  ],
  ['set_simulation_cash', { portfolioCashDraft: 5 }, 'Cash draft arguments were not usable.'],
  ['render_chart', {}, 'Chart request is missing a symbol.'],
  ['create_strategy_draft', { code: ' ' }, 'Strategy draft code is required.'],
  ['create_strategy_draft', { code: 'x', id: '../x' }, 'Invalid strategy id "../x".'],
  ['deploy_strategy', {}, 'Strategy id is required to deploy.'],
  ['deploy_strategy', { id: 'none' }, 'Strategy not found.'],
  ['undeploy_strategy', {}, 'Strategy id is required to stop deployment.'],
  ['undeploy_strategy', { strategyId: 'none' }, 'Strategy was not found.'],
])('%s with %j fails: %s', (name, args, error) => {
  expect(dispatch([[name, args]], {})).toMatchObject({
    portfolioIntent: 'question',
    toolResults: [
      { status: 'failed', artifact: null, error: expect.stringContaining(error) as string },
    ],
  });
});

test('a failed call keeps earlier results, and later calls still run', () => {
  const result = dispatch([
    ['create_informational_alert_draft', alert],
    ['create_informational_alert_draft', { ...alert, title: 'Bad', code: 'fetch("x")' }],
    ['draft_simulation_portfolio_import', { positions: [row] }],
    ['set_simulation_cash', { cashBalance: 5 }],
  ]);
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

test('create_strategy_draft updates only a strategy of the same name', () => {
  const save = (strategyName: string) => {
    const saved = dispatch([['create_strategy_draft', { strategyName, code: 'x' }]]);
    return `${saved.strategyLabResult?.change} ${saved.strategyLabResult?.strategy.id}`;
  };
  expect(['פריצה SOXL', 'היפוך SOXL', 'מומנטום SOXL', 'היפוך soxl'].map(save)).toEqual([
    'created soxl',
    'created soxl-2',
    'created soxl-3',
    'updated soxl-2',
  ]);

  // An all-Hebrew name without a ticker has an empty slug.
  const first = save('פריצה');
  expect(save('היפוך')).toMatch(/^created /);
  expect(save('פריצה')).toBe(first.replace('created', 'updated'));
});

test('create_strategy_draft never updates a deployed strategy or one for another symbol', () => {
  const save = (args: object, selectedSymbol = 'SOXL') => {
    const call: Call = ['create_strategy_draft', { strategyName: 'Gap Fade', code: 'x', ...args }];
    const strategy = dispatch([call], { selectedSymbol }).strategyLabResult?.strategy;
    return `${strategy?.id} ${strategy?.symbol}`;
  };
  expect(save({})).toBe('gap-fade SOXL');
  expect(save({}, 'NVDA')).toBe('gap-fade SOXL');
  expect(save({ symbol: 'NVDA' })).toBe('gap-fade-2 NVDA');
  expect(save({ symbol: 'AMD', id: 'gap-fade' })).toBe('gap-fade-3 AMD');
  expect(save({ strategyName: 'Renamed', id: 'gap-fade' }, 'NVDA')).toBe('gap-fade SOXL');
  dispatch([['deploy_strategy', { id: 'gap-fade-2' }]]);
  expect(save({ symbol: 'NVDA' })).toBe('gap-fade-4 NVDA');
  expect(save({ symbol: 'NVDA', id: 'gap-fade-2' })).toBe('gap-fade-4 NVDA');
});

test('create_strategy_draft rejects CL=F instead of using the symbol on screen', () => {
  const { toolResults } = dispatch([['create_strategy_draft', { code: 'x', symbol: 'CL=F' }]]);
  expect(toolResults).toMatchObject([{ status: 'failed', error: '"CL=F" is not a symbol.' }]);
});

test('saves and deploys a strategy in one turn, with defaults for missing values', () => {
  const { strategyLabResult } = dispatch([
    ['create_strategy_draft', { title: 'Dip', code: 'x', paramsJson: '{"length": 3}' }],
    ['deploy_strategy', { strategyId: 'dip', evaluateEverySecs: 0, sessionStart: '04:00' }],
  ]);
  expect(strategyLabResult).toMatchObject({
    change: 'updated',
    detectedAt: generatedAt,
    strategy: {
      symbol: 'SOXL',
      params: { length: 3 },
      deployment: { active: true, barSize: '5 mins', evaluateEverySecs: 60, extendedHours: true },
    },
  });
});
