import { expect, test } from 'vitest';
import { AppError, errorMessage, InvalidInputError, toApiErrorReply } from './errors';

test('toApiErrorReply returns the message and code of an AppError', () => {
  const cause = new Error('socket closed');
  const error = new InvalidInputError('Symbol is required.', { code: 'NO_SYMBOL', cause });
  expect(error).toBeInstanceOf(AppError);
  expect(error).toMatchObject({ name: 'InvalidInputError', httpStatus: 400, cause });
  expect(toApiErrorReply(error, 'Failed.')).toEqual({
    success: false,
    error: 'Symbol is required.',
    code: 'NO_SYMBOL',
  });
  expect(new InvalidInputError('No.', { httpStatus: 422 }).httpStatus).toBe(422);
});

test('errorMessage reads any thrown value, and falls back without a message', () => {
  const thrown = [new Error('broken'), 'broken', { message: 'broken' }];
  expect(thrown.map((error) => errorMessage(error, 'Failed.'))).toEqual(Array(3).fill('broken'));
  for (const silent of [new Error(), '', null, undefined, 7, {}, { message: 7 }]) {
    expect(toApiErrorReply(silent, 'Failed.')).toEqual({ success: false, error: 'Failed.' });
  }
});
