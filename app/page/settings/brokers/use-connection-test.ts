/*
 * Runs a broker's connection test and ties the result to the values it belongs to. `test` passes
 * the current values to the matching entry of connectionTests, writes detected settings into the
 * form, and stores the result with a text of its inputs. Each render compares that text with the
 * current values and returns the result only if they are equal.
 */
import { useEffect, useRef, useState } from 'react';
import { requestErrorMessage } from '../../foundation/api';
import { useI18n } from '../../foundation/i18n';
import type { EditSetting, SettingValues } from '../types';
import { connectionTests, type TestResult } from './connection-tests';

export interface ConnectionTestOptions {
  broker: keyof typeof connectionTests;
  values: SettingValues;
  onFieldChange: EditSetting;
  onAfterTest: () => void;
}

/**
 * A result is valid only for the tested values. Editing one of them hides the result and aborts a
 * running test, whose detected port would overwrite the edit. Unmounting aborts it too.
 */
export function useConnectionTest(options: ConnectionTestOptions) {
  const { broker, values, onFieldChange, onAfterTest } = options;
  const { t } = useI18n();
  const [isVerifying, setIsVerifying] = useState(false);
  const [last, setLast] = useState<{ inputs: string; result: TestResult } | null>(null);
  const running = useRef<AbortController>(null);

  const { run, keys } = connectionTests[broker];
  // Covers only the settings this broker's test reads, so other edits keep the result.
  const inputsOf = (tested: SettingValues) => JSON.stringify(keys.map((key) => tested[key]));
  const inputs = inputsOf(values);

  // The cleanup reads the ref when it runs, so it aborts the latest test, not the one known at
  // render time.
  useEffect(() => () => running.current?.abort(), [inputs]);

  async function test(): Promise<void> {
    const { signal } = (running.current = new AbortController());
    setIsVerifying(true);
    setLast(null);
    const result = await run({ values, signal, t }).catch((error: unknown): TestResult => ({
      passed: false,
      detail: requestErrorMessage(error, t('settings.connection.failed')),
    }));
    setIsVerifying(false);
    if (signal.aborted) return;
    for (const [key, text] of Object.entries(result.found ?? {})) onFieldChange(key, text);
    // The stored inputs include the detected values. If 4001 was typed and 4002 found, the form
    // now holds 4002; storing 4001 would hide the result at once.
    setLast({ inputs: inputsOf({ ...values, ...result.found }), result });
    if (result.passed) onAfterTest();
  }

  return { isVerifying, result: last?.inputs === inputs ? last.result : null, test };
}
