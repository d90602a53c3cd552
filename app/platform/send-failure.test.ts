/*
 * Passes several kinds of errors to `sendFailure` and checks the status, the body and the log
 * entry of each reply, with fakes for the Express response and the logger.
 */
import type { Response } from 'express';
import { expect, test, vi } from 'vitest';
import { AppError, InvalidInputError, toApiErrorReply } from '../shared/errors';
import { sendFailure } from './send-failure';

const diskFull = new Error('ENOSPC: no space left on device');

// A plain error gives 500 unless the area names another status, and is logged either way. An
// `AppError` brings its own status and is logged as message and details. Invalid input is the
// caller's mistake and isn't logged.
test.each([
  { error: diskFull, status: 500, logged: ['Save failed:', diskFull] },
  { error: diskFull, areaStatus: 400, status: 400, logged: ['Save failed:', diskFull] },
  {
    error: new AppError('Codex hangs.', { httpStatus: 504, details: 'no output' }),
    status: 504,
    logged: ['Save failed:', 'Codex hangs.', 'no output'],
  },
  { error: new InvalidInputError('No id.'), status: 400, logged: null },
])('$error.message: status $status', ({ error, areaStatus, status, logged }) => {
  const logger = { info: vi.fn(), warn: vi.fn(), error: vi.fn() };
  const json = vi.fn();
  // `status` returns the object with `json`, because the two calls are chained.
  const reply = { status: vi.fn(() => ({ json })) };
  sendFailure(reply as unknown as Response, error, {
    logger,
    title: 'Save failed:',
    status: areaStatus,
    // What an area adds can't turn a failure into a success.
    body: { ...toApiErrorReply(error, ''), items: [], success: true },
  });
  expect(reply.status).toHaveBeenCalledWith(status);
  expect(json).toHaveBeenCalledWith(
    expect.objectContaining({ success: false, error: error.message, items: [] }),
  );
  expect(logger.error.mock.calls).toEqual(logged ? [logged] : []);
});
