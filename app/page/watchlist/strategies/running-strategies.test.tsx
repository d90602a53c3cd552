import { flushSync } from 'react-dom';
import { expect, it, onTestFinished } from 'vitest';
import type { ClientStrategyDocument } from '../../../shared/client-strategies';
import { codedText } from '../../../shared/coded-texts';
import type { StrategyTiming } from '../../../shared/strategy-evaluations';
import type { AccountView } from '../../foundation/api';
import { show } from '../../foundation/fixtures/show';
import { completeDefinition, makeMatch } from '../../strategy-engine/fixtures/make-match';
import { createDesk, DeskContext, type Desk } from '../desk/desk';
import { RunningStrategies } from './running-strategies';

function list(desk: Desk) {
  const place = show(
    <DeskContext value={desk}>
      <RunningStrategies />
    </DeskContext>,
  );
  const readRows = () => [...place.querySelectorAll('li')].map(({ textContent }) => textContent);
  return { place, readRows };
}

it('tells when strategies are checked, what is wrong with them, and what a live one may sell', () => {
  const run = (name: string, timing: Partial<StrategyTiming>, isLive = false) => {
    const definition = {
      ...completeDefinition,
      executionMode: isLive ? 'live' : 'manual',
    } as const;
    const match = makeMatch({ position: 300, definition, strategy: { id: name, name } });
    return { ...match, timing: { ...match.timing, ...timing } };
  };
  const runs = [
    run('A', { barSize: '15 mins' }, true),
    run('B', { barSize: '1 day' }),
    run('C', { cadence: 'tick' }),
    run('D', { cadence: 'scheduled', triggerTimes: ['9:35', '15:55'] }),
    { ...run('E', {}), compilationError: 'Unexpected token (line 2)' },
    { ...run('J', {}), waitsFor: codedText('ACCOUNT_LOADING') },
  ];
  const others: Partial<ClientStrategyDocument>[] = [
    { id: 'F', symbols: { AAPL: 1 } as never },
    { id: 'G', contextSymbols: ['^VIX'] },
    { id: 'H', runScope: 'symbols' },
    { id: 'I', status: 'paused' },
  ];
  const documents = [
    ...runs.map(({ strategy }) => ({ ...strategy, symbols: ['AAPL'] })),
    ...others.map((one) => ({ status: 'active' as const, ...one }) as ClientStrategyDocument),
  ];
  const onOtherSymbols = [
    makeMatch({ symbol: 'MSFT', position: 20 }),
    makeMatch({ symbol: 'TSLA', position: 20, ownShares: 20 }),
  ].map(({ context }) => ({ ...runs[0]!, context }));
  const desk = createDesk();
  desk.strategies.set({ runs: [...runs, ...onOtherSymbols], documents });
  const { place, readRows } = list(desk);
  expect(readRows()).toEqual([
    'AAAPL, MSFT, TSLAChecked every 15 minutesSends orders by itselfYour account holds 300 AAPL, 20 MSFT. This strategy may sell them all, even those that it didn’t buy.',
    'BAAPLChecked every day',
    'CAAPLChecked at every price',
    'DAAPLChecked at 9:35, 15:55 ET',
    'EAAPLUnexpected token (line 2)',
    'JAAPLWaiting. Your account is loading.',
    'F"symbols" must be a list of symbols, such as ["AAPL"].',
    'G"^VIX" in "contextSymbols" has no live prices here. Strategies read shares, funds and pairs such as BTC-USD.',
    'HRuns on no symbol now',
  ]);

  flushSync(() => desk.strategies.set({ runs: [], place: 'app' }));
  expect(place.textContent).toContain('Run in Nimbrel’s own window');
  expect(place.querySelector('li:last-child')!.textContent).toBe('H');
});

it('tells that a strategy only looks after its shares until it may use real money', () => {
  localStorage.setItem('client_strategies_practicing', '["s1"]');
  onTestFinished(() => localStorage.removeItem('client_strategies_practicing'));
  const { strategy, ...match } = makeMatch({ position: 3, ownShares: 3 });
  const documents = [{ ...strategy, name: 'A', definition: completeDefinition }];
  const run = { ...match, strategy: documents[0]!, isExitOnly: true };
  const desk = createDesk();
  const account = { tradingMode: 'live' } as AccountView;
  desk.broker.set({ account });
  desk.strategies.set({ runs: [run], documents, place: 'here' });
  expect(list(desk).readRows()).toEqual([
    'AAAPLOpens no positions until you let it use real moneySends orders by itself',
  ]);
});
