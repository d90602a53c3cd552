/*
 * Sends telemetry for what happens outside React's rendering: uncaught errors, unhandled
 * rejections, errors passed on by the desktop process, and web vitals. Each source is mapped to
 * the same few context fields, with `action` telling them apart.
 */
import type { DesktopBridge } from '../../shared/desktop-bridge';
import { durationBucket, reportError, trackEvent } from '../foundation/telemetry';

/** Reports errors outside of rendering, from the page and the desktop process. Call it once. */
export function reportStrayErrors(): void {
  const reportCaught = (error: unknown, action: string) =>
    reportError(error, {
      source: 'renderer',
      context: { feature: 'renderer', action, status: 'caught' },
    });
  // `error` can be null, as for scripts from another origin, and then the message is reported
  // instead.
  window.addEventListener('error', ({ error, message }) =>
    reportCaught(error ?? message, 'window_error'),
  );
  window.addEventListener('unhandledrejection', ({ reason }) =>
    reportCaught(reason, 'unhandled_rejection'),
  );

  // A plain browser has no desktop bridge, so the subscription is skipped there. In the handler,
  // `||` also replaces an empty message or kind.
  const { nimbrelTelemetry } = window as Partial<DesktopBridge>;
  nimbrelTelemetry?.onMainError(({ kind, message, severity, fatal }) =>
    reportError(new Error(message || 'The desktop process reported an error.'), {
      source: 'nimbrel-desktop',
      severity,
      fatal,
      context: { feature: 'desktop', action: kind || 'main_error', status: 'reported' },
    }),
  );
}

/** Reports the page's performance metrics. */
export async function reportWebVitals(): Promise<void> {
  const { onCLS, onFCP, onFID, onLCP, onTTFB } = await import('web-vitals');
  for (const measure of [onCLS, onFID, onFCP, onLCP, onTTFB]) {
    measure(({ name, value }) =>
      trackEvent('web_vital', {
        feature: 'performance',
        action: name,
        status: 'measured',
        duration_bucket: durationBucket(value),
      }),
    );
  }
}
