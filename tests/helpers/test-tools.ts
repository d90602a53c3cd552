/** Tests that need programs outside npm. Without them they are skipped, and named at the end. */
import { test } from 'vitest';
import { missingForDisplay, missingForKeychain } from './missing-tools';

/** For tests that call `startDisplay`. */
export const testOnDisplay = test.runIf(missingForDisplay.length === 0);

/** For tests that call `startKeychain`. */
export const testWithKeychain = test.runIf(missingForKeychain.length === 0);
