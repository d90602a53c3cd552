import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { EventChannel } from '../platform/event-channel';
import { createBrokerPush, type BrokerPush } from './push';
import type { BrokerRouter } from './router';

/** Events emitted to the pages, each with its time in milliseconds. */
let emitted: string[];
let pages: number;
let activeBroker: string;
let readAccount: () => Promise<unknown>;
let push: BrokerPush;

beforeEach(() => {
  vi.useFakeTimers({ now: 0 });
  [emitted, pages, activeBroker] = [[], 1, 'ib'];
  readAccount = async () => ({});
  const emit = (event: string) => emitted.push(`${Date.now()} ${event}`);
  push = createBrokerPush({
    router: {
      nameBroker: () => activeBroker,
      readAccount: () => readAccount(),
    } as unknown as BrokerRouter,
    eventChannel: {
      emit,
      engine: {
        get clientsCount() {
          return pages;
        },
      },
    } as unknown as EventChannel,
  });
});
afterEach(() => void vi.useRealTimers());

async function changeAt(...times: number[]): Promise<void> {
  for (const time of times) {
    await vi.advanceTimersByTimeAsync(time - Date.now());
    push.schedule();
  }
}

const both = (time: number) => [`${time} positions-updated`, `${time} daily-trades-updated`];

test('pushes simultaneous changes together, both parts of one reading', async () => {
  await changeAt(0, 300, 700, 800);
  await vi.advanceTimersByTimeAsync(5_000);
  expect(emitted).toEqual([...both(750), ...both(1550)]);
});

test('pushes a change made during a push once, after it', async () => {
  readAccount = () => new Promise((resolve) => setTimeout(resolve, 2_000, {}));
  push.schedule();
  await changeAt(800, 1_600, 2_700);
  await vi.advanceTimersByTimeAsync(5_000);
  expect(emitted).toEqual([...both(2750), ...both(5500)]);
});

test('a failed read pushes nothing, and without clients nothing is read', async () => {
  const logged = vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  readAccount = vi.fn(async () => Promise.reject(new Error('gone')));
  push.schedule();
  await vi.advanceTimersByTimeAsync(750);
  expect(emitted).toEqual([]);
  expect(logged.mock.lastCall).toEqual(['[BrokerPush]', 'Failed to push the account:', 'gone']);

  pages = 0;
  push.schedule();
  await vi.advanceTimersByTimeAsync(750);
  pages = 1;
  await vi.advanceTimersByTimeAsync(5_000);
  expect(emitted).toEqual([]);
  expect(readAccount).toHaveBeenCalledOnce();
});

test('an event of Interactive Brokers is pushed only while that broker is active', async () => {
  push.handleIbEvent('heartbeat');
  push.handleIbEvent('broker_update');
  await vi.advanceTimersByTimeAsync(750);
  activeBroker = 'simulation';
  push.handleIbEvent('broker_update');
  await vi.advanceTimersByTimeAsync(750);
  expect(emitted).toEqual(both(750));
});
