import { describe, expect, it } from 'vitest';
import type { ClientStrategyDocument } from '../../../shared/client-strategies';
import type { DecisionIrSpec, IrCondition, IrOperand } from '../../../shared/strategy-decisions';
import { runStrategyEvaluation } from '../evaluation/run-evaluation';
import { minuteBars } from '../fixtures/candles';
import { makeContext } from '../fixtures/make-context';
import { compileClientStrategies } from './index';
import { compileDecisionDocument } from './decision-document';

const yes: IrCondition = {
  left: { type: 'constant', value: 2 },
  operator: 'gt',
  right: { type: 'constant', value: 1 },
};
const no: IrCondition = { ...yes, operator: 'lt' };

function decide(spec: Partial<DecisionIrSpec>, context = makeContext()) {
  const module = compileDecisionDocument({ requiredBarSizes: [], conditions: [], ...spec });
  return runStrategyEvaluation(module, context);
}

/** Returns the value of an operand, rounded as in the report. */
function read(operand: IrOperand, context = makeContext()) {
  const { result } = decide({ conditions: [{ ...yes, left: operand }] }, context);
  return (result.debug as { conditions: { left: number | null }[] }).conditions[0]!.left;
}

describe('a decision document', () => {
  it.each([
    [[], undefined, false],
    [[yes, no], undefined, false],
    [[yes, yes], 'all', true],
    [[yes, no], 'any', true],
    [[no, no], 'any', false],
  ] as const)('with %j and logic %s has matched: %s', (conditions, conditionLogic, expected) => {
    expect(decide({ conditions: [...conditions], conditionLogic }).result.matched).toBe(expected);
  });

  it('reports a match as a signal or an alert', () => {
    const spec = { lane: 'Momentum', conditions: [yes] };
    const { result, nextState } = decide({
      ...spec,
      entry: { direction: 'short', mode: 'signal' },
    });
    const summary = 'AAPL matched Momentum decision conditions.';
    const { close, date } = minuteBars.at(-1)!;
    expect(result).toMatchObject({
      title: 'AAPL Momentum decision',
      summary,
      signal: 'short',
      entry: close,
      actions: [{ type: 'signal', signal: 'short', summary, payload: { lane: 'Momentum' } }],
    });
    expect(nextState).toEqual({ lastMatchedAt: date, lastMatchedSymbol: 'AAPL' });

    const alert = decide({ ...spec, alert: { title: 'Look', summary: 'Now.' } }).result;
    expect(alert).toMatchObject({
      title: 'Look',
      signal: null,
      actions: [{ type: 'alert', summary: 'Now.' }],
    });
  });

  it('sorts its bar sizes, and never writes parameter values into the document', () => {
    const parameters = [{ key: 'length', value: 5 }];
    const spec = {
      requiredBarSizes: ['1h', '5m', 'soon', '5 mins'],
      conditions: [yes],
      parameters,
    };
    const module = compileDecisionDocument(spec);
    expect(module.metadata).toMatchObject({
      name: 'decision monitor',
      requiredBarSizes: ['5 mins', '1 hour'],
      primaryBarSize: '5 mins',
    });
    runStrategyEvaluation(module, makeContext(50, { params: { length: 9 } }));
    expect(module.metadata?.parameters).toEqual([{ key: 'length', value: 9 }]);
    expect(parameters).toEqual([{ key: 'length', value: 5 }]);
  });

  it.each([
    [{ type: 'price', field: 'close', offset: 2.6 }, minuteBars.at(-4)!.close],
    [{ type: 'price', field: 'close', offset: 90 }, null],
    [{ type: 'price', field: 'high', timeframe: '5m' }, 7],
    [{ type: 'price', field: 'high', timeframe: '1 hour' }, minuteBars.at(-1)!.high],
    [{ type: 'indicator', name: 'highest', field: 'volume', period: 1 }, minuteBars.at(-1)!.close],
    [{ type: 'indicator', name: 'magic' }, null],
    [{ type: 'context', key: 'previousClose' }, 99],
    [{ type: 'context', key: 'changePercent' }, 1.5],
    [{ type: 'context', key: 'mood' }, null],
    [{ type: 'param', key: 'text' }, 2.5],
    [{ type: 'param', key: 'flag' }, 1],
    // As 0, a blank limit would be passed by every price.
    [{ type: 'param', key: 'blank' }, null],
    [{ type: 'param', key: 'missing' }, null],
    [{ type: 'horoscope' }, null],
  ])('evaluates %j to %s', (operand, expected) => {
    const context = makeContext(90, {
      barSeries: { '5 mins': [{ ...minuteBars[0]!, high: 7 }] },
      watchItem: { previousClose: 99, changePercent: 1.5 },
      params: { text: '2.5', flag: true, blank: ' ' },
    });
    expect(read(operand as IrOperand, context)).toBe(expected);
  });

  it('treats values that differ only by rounding as equal', () => {
    const compare = (left: unknown, right: unknown) =>
      decide({
        conditions: [
          {
            left: { type: 'constant', value: left },
            operator: 'eq',
            right: { type: 'constant', value: right },
          },
        ],
      }).result.matched;
    expect(compare(1.0000001, 1.0000005)).toBe(true);
    expect(compare(1, 1.00001)).toBe(false);
    expect(compare('1', 1)).toBe(false);
  });

  it('detects no crossing without a previous bar or value', () => {
    const below: IrOperand = { type: 'constant', value: 1 };
    const cross = (key: 'currentPrice' | 'vwap', bars: number) => {
      const left: IrOperand = { type: 'context', key };
      // Always far above: only a price that was below before has crossed.
      return decide(
        { conditions: [{ left, operator: 'crosses_above', right: below }] },
        makeContext(bars, {
          signalBars: [{ ...minuteBars[0]!, close: 0.5 }, ...minuteBars].slice(0, bars),
        }),
      ).result.matched;
    };
    expect([cross('currentPrice', 2), cross('currentPrice', 1), cross('vwap', 2)]).toEqual([
      true,
      false,
      false,
    ]);
  });
});

describe('compileClientStrategies', () => {
  it('compiles each document by its source, and reports errors individually', () => {
    const documents: Partial<ClientStrategyDocument>[] = [
      { code: 'exports.evaluate = () => null;' },
      { source: 'ir', irSpec: { requiredBarSizes: [], conditions: [] } },
      { source: 'ir' },
      { source: 'ir', irSpec: {} as DecisionIrSpec },
      { source: 'document', code: 'exports.evaluate = () => null;' },
      {},
      { code: 'throw {}' },
    ];
    const compiled = compileClientStrategies(
      documents.map((one, id) => ({ id: String(id), ...one })),
    );
    expect(compiled.map(({ strategy }) => strategy.id)).toEqual([
      '0',
      '1',
      '2',
      '3',
      '4',
      '5',
      '6',
    ]);
    expect(compiled.map(({ module, error }) => (module ? 'compiled' : error))).toEqual([
      'compiled',
      'compiled',
      'Strategy document is marked as IR-backed but does not include an executable IR spec.',
      'The decision document does not list its required bar sizes.',
      'This decision document is preview-only in Phase 1 and cannot be compiled for execution.',
      'Strategy code is empty.',
      'Failed to compile client strategy.',
    ]);
  });
});
