/*
 * Tests the queue with tasks that end when the test resolves them, so that the order of starts can
 * be observed.
 */
import { expect, it } from 'vitest';
import { createRequestQueue } from './request-queue';

it('limits concurrency, runs the highest priority first, and drops aborted tasks', async () => {
  const enqueue = createRequestQueue(2);
  const started: string[] = [];
  // Holds the resolve function of each started task, oldest first; calling one ends that task and
  // frees its slot.
  const running: (() => void)[] = [];
  const ask = (name: string, priority: number, signal?: AbortSignal) =>
    enqueue(
      priority,
      () => {
        started.push(name);
        return new Promise<void>((resolve) => running.push(resolve));
      },
      signal,
    );
  const given = new AbortController();
  const all = [
    ask('first', 0),
    ask('second', 0),
    ask('background', -100),
    ask('plain', 0),
    ask('chart', 100),
    ask('chart 2', 100),
  ];
  // Its priority would put it ahead of 'plain', but it is aborted while it waits and must never
  // start.
  const givenUp = ask('given up', 100, given.signal);
  given.abort(new Error('Gone.'));
  await expect(givenUp).rejects.toThrow('Gone.');
  // A signal that was aborted beforehand rejects the request before it joins the queue.
  await expect(ask('late', 0, given.signal)).rejects.toThrow('Gone.');
  expect(started).toEqual(['first', 'second']);
  for (let ended = 0; ended < all.length; ended++) {
    // A freed slot is filled a few promise steps later, so the test waits for the next task to
    // appear.
    await expect.poll(() => running.length).toBeGreaterThan(0);
    running.shift()?.();
  }
  await Promise.all(all);
  expect(started.slice(2)).toEqual(['chart', 'chart 2', 'plain', 'background']);
});

it('continues after a failed task', async () => {
  const enqueue = createRequestQueue(1);
  const fails = enqueue(0, () => Promise.reject(new Error('No.')));
  // With a single slot, this can run only if the failed task gave its slot back.
  const next = enqueue(0, async () => 'next');
  await expect(fails).rejects.toThrow('No.');
  expect(await next).toBe('next');
});
