/**
 * Test functions for tests that need system programs. Without them, the tests are skipped and
 * listed at the end.
 */
import { test } from 'vitest';
import { missingForDisplay, missingForKeychain } from './missing-tools';

/** For tests that call `startDisplay`. */
export const testOnDisplay = test.runIf(missingForDisplay.length === 0);

/** For tests that call `startKeychain`. */
export const testWithKeychain = test.runIf(missingForKeychain.length === 0);
