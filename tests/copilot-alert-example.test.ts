/*
 * Treats the example alert from the copilot's prompt like an alert of a user: it is validated,
 * planned as an active strategy and evaluated on short series of one-minute bars. All series go
 * through one engine and one plan, as successive evaluations in the app would.
 */
import { expect, test } from 'vitest';
import { EXAMPLE_ALERT_MODULE as code } from '../app/copilot/prompt/tool-sections';
import { createEvaluationEngine } from '../app/page/strategy-engine/evaluation/engine';
import { makeContext } from '../app/page/strategy-engine/fixtures/make-context';
import { planStrategies } from '../app/page/strategy-engine/plan-strategies';
import { validateWatchlistCopilotAlertCode } from '../app/shared/alert-code';

test("the prompt's example alert is valid, and fires once, when its bar has closed", () => {
  expect(validateWatchlistCopilotAlertCode(code)).toBeNull();

  const evaluate = createEvaluationEngine();
  const plans = planStrategies([{ id: 'alert', status: 'active', symbols: ['SOXL'], code }]);
  /** The last close belongs to the open bar. */
  function matches(...closes: number[]) {
    // The index becomes the minute, so the bars start at 15:00 UTC and follow each other without a
    // gap.
    const signalBars = closes.map((close, minute) => ({
      date: new Date(Date.UTC(2026, 2, 2, 15, minute)).toISOString(),
      open: close,
      high: close,
      low: close,
      close,
      volume: 1,
    }));
    // The time of the evaluation equals the start of the last bar, which is therefore still open.
    const context = makeContext(0, { symbol: 'SOXL', signalBars, now: signalBars.at(-1)?.date });
    const [run] = evaluate({ contexts: [context], plans });
    // Code that throws wouldn't match either, so a failed run must not pass as false.
    expect(run?.report?.ok).toBe(true);
    return run?.report?.result.matched;
  }
  expect(matches(208, 209)).toBe(false);
  // 209 belongs to the open bar and doesn't count yet. In the next series it has closed, and the
  // alert fires even though the open bar is back at 208.
  expect(matches(208, 208.5, 209)).toBe(false);
  expect(matches(208, 208.5, 209, 208)).toBe(true);
  expect(matches(208, 208.5, 209, 210, 210)).toBe(false);
});
