import { expect, it, vi } from 'vitest';
import { createDesk } from './desk';

it('reads the history that an alert waits for before those of the whole watchlist', async () => {
  vi.stubGlobal('window', { innerWidth: 1440 });
  const desk = createDesk();
  const alerts = [
    { symbol: 'XOM', status: 'active' },
    { symbol: 'KO', status: 'fired' },
  ];
  desk.strategies.set({ alerts: alerts as never });
  const symbols = ['AMD', 'F', 'GE', 'IBM', 'KO', 'XOM'];
  const started: string[] = [];
  const read = (symbol: string) =>
    desk.readInBackground(symbol, async () => void started.push(symbol));
  await Promise.all(symbols.map(read));
  expect(started).toEqual(['AMD', 'F', 'GE', 'XOM', 'IBM', 'KO']);
});
