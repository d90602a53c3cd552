import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createTurns } from './turns';

beforeEach(() => {
  vi.useFakeTimers();
});

afterEach(() => {
  vi.useRealTimers();
});

const TOO_SLOW = { code: 'EARLIER_ORDER_TOO_SLOW' };

it('tells after 20 seconds that the turn has not come, and never starts the task', async () => {
  const takeTurn = createTurns();
  const slow = takeTurn(
    'AAPL',
    () => new Promise((resolve) => setTimeout(resolve, 70_000, 'sent')),
  );
  const late = vi.fn(() => Promise.resolve());
  const told = expect(takeTurn('AAPL', late)).rejects.toMatchObject(TOO_SLOW);
  await vi.advanceTimersByTimeAsync(20_000);
  await told;
  const next = takeTurn('MSFT', () => Promise.resolve('other'));
  await expect(next).resolves.toBe('other');
  await vi.advanceTimersByTimeAsync(50_000);
  await expect(slow).resolves.toBe('sent');
  await expect(takeTurn('AAPL', () => Promise.resolve('after'))).resolves.toBe('after');
  expect(late).not.toHaveBeenCalled();
});

it('goes on after a task that throws', async () => {
  const takeTurn = createTurns();
  const broken = takeTurn('AAPL', () => {
    throw new Error('No such account');
  });
  await expect(broken).rejects.toThrow('No such account');
  await expect(takeTurn('AAPL', () => Promise.resolve('sent'))).resolves.toBe('sent');
});

it('does not start a task for which the computer has slept too long', async () => {
  const takeTurn = createTurns();
  const first = takeTurn('AAPL', () => new Promise((resolve) => setTimeout(resolve, 1000)));
  const late = vi.fn(() => Promise.resolve());
  const told = expect(takeTurn('AAPL', late)).rejects.toMatchObject(TOO_SLOW);
  await vi.advanceTimersByTimeAsync(500);
  vi.setSystemTime(Date.now() + 3_600_000);
  await vi.advanceTimersByTimeAsync(500);
  await Promise.all([first, told]);
  expect(late).not.toHaveBeenCalled();
});
