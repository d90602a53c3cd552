/*
 * Sends permitted events to analytics, posts error reports to an endpoint, and tags the analytics
 * user with a hash. All of it waits for one shared start-up promise, which reads the config and
 * then starts analytics; if the config disables telemetry, analytics stays null and nothing is
 * sent. An error is first turned into a report, then checked against recent ones, then sent as an
 * event, and finally posted if the endpoint and the token allow it. The state lives in the
 * closure, so each instance has its own user and its own memory of errors.
 */
import type { TelemetryRuntimeConfig } from '../../../shared/desktop-bridge';
import { mayReceiveToken } from '../../../shared/error-reports';
import { isRecent } from '../../../shared/recency';
import { createLogger } from '../logger';
import type { Analytics } from './analytics';
import { buildErrorReport, type ErrorReportOptions } from './error-report';
import { TELEMETRY_EVENT_NAMES, type TelemetryEventName, type TelemetryParams } from './names';
import { sanitizeTelemetryParams } from './sanitize';
import { hashTelemetryUserId } from './user-hash';

/** A recurring error is reported once, until it hasn't occurred for this long. */
const QUIET_TIME_MS = 30_000;

const logger = createLogger('Telemetry');

export interface TelemetryServices {
  readConfig: () => Promise<TelemetryRuntimeConfig>;
  /**
   * May resolve to null or reject: error reports are posted even without analytics.
   */
  startAnalytics: (config: TelemetryRuntimeConfig) => Promise<Analytics | null>;
  /** Returns the signed-in user's ID token, which error reports require. */
  readToken: () => Promise<string | null>;
  analyticsDebug?: boolean;
  /**
   * Milliseconds since 1970; dates the reports and measures the quiet time.
   */
  now?: () => number;
}

interface Running {
  config: TelemetryRuntimeConfig;
  analytics: Analytics | null;
}

export function createTelemetry({
  readConfig,
  startAnalytics,
  readToken,
  analyticsDebug = false,
  now = Date.now,
}: TelemetryServices) {
  // Holds the promise, not its result, so that calls made during start-up share it instead of
  // starting again.
  let running: Promise<Running> | undefined;
  // A promise too, so that an error right after sign-in waits for the hash. Its identity also
  // shows whether a newer call has replaced the user.
  let userHash: Promise<string | null> = Promise.resolve(null);
  const lastSeen = new Map<string, number>();

  async function start(): Promise<Running> {
    const config = await readConfig();
    if (!config.enabled) return { config, analytics: null };
    const analytics = await startAnalytics(config).catch((error: unknown) => {
      logger.warn('Analytics initialization skipped:', error);
      return null;
    });
    return { config, analytics };
  }

  /** Initializes on the first call; events are queued until then. */
  async function initTelemetry(): Promise<Running> {
    if (!running) {
      // Must be set before the first await. `trackEvent` below comes back into this function,
      // finds it set and doesn't start again; its event goes out ahead of the one that triggered
      // the start.
      running = start();
      const { enabled } = (await running).config;
      trackEvent('app_start', {
        feature: 'app',
        action: 'start',
        status: enabled ? 'enabled' : 'disabled',
      });
    }
    return running;
  }

  const appParams = (config: TelemetryRuntimeConfig): TelemetryParams => ({
    app_version: config.appVersion || null,
    platform: config.platform || null,
    build_channel: config.buildChannel || null,
    environment: config.environment || null,
    is_packaged: config.isPackaged,
    debug_mode: analyticsDebug || null,
  });

  async function send(name: TelemetryEventName, params: TelemetryParams): Promise<void> {
    const { config, analytics } = await initTelemetry();
    // On equal names, the event's own parameters win over those of the app.
    analytics?.logEvent(name, sanitizeTelemetryParams({ ...appParams(config), ...params }));
  }

  /** Returns at once and never throws. */
  function trackEvent(name: TelemetryEventName, params: TelemetryParams = {}): void {
    // Types alone don't keep other names out, since a caller can cast.
    if (!TELEMETRY_EVENT_NAMES.has(name)) return;
    send(name, params).catch((error: unknown) => logger.warn('An event was not sent:', error));
  }

  async function report(error: unknown, options: ErrorReportOptions): Promise<void> {
    const { config } = await initTelemetry();
    if (!config.enabled) return;
    const about = { app: appParams(config), userHash: await userHash, now: now() };
    const errorReport = buildErrorReport(error, options, about);
    const { source, name, message, context, severity, fatal } = errorReport;

    // Built from the finished report, whose private text is already replaced, so errors that
    // differ only in such text count as the same one.
    const key = [source, name, message, JSON.stringify(context)].join('|');
    const previous = lastSeen.get(key) ?? -Infinity;
    // Updated before the check, so a suppressed occurrence also prolongs the quiet time.
    lastSeen.set(key, about.now);
    if (isRecent(previous, QUIET_TIME_MS, about.now)) return;

    trackEvent('app_error', {
      feature: 'reliability',
      action: 'error',
      status: 'reported',
      source,
      severity,
      error_name: name,
      fatal,
    });
    // Checked before the token is even read. The event above has been sent by then, since it
    // doesn't depend on the endpoint.
    if (!mayReceiveToken(config.errorEndpoint)) return;
    const token = await readToken();
    if (!token) return;
    await fetch(config.errorEndpoint, {
      method: 'POST',
      headers: { Authorization: `Bearer ${token}`, 'Content-Type': 'application/json' },
      body: JSON.stringify(errorReport),
      // Lets the request finish even if the page closes.
      keepalive: true,
    });
  }

  /** Returns at once and never throws; a report that can't be sent is dropped. */
  function reportError(error: unknown, options: ErrorReportOptions): void {
    report(error, options).catch(() => undefined);
  }

  /** Sets or clears the telemetry user, identified only by a hash. */
  async function setTelemetryUser(uid: string | null): Promise<void> {
    const hash = uid ? hashTelemetryUserId(uid) : Promise.resolve(null);
    // Set before the first await, so that the order of the calls decides who the user is, not the
    // order in which the hashes finish.
    userHash = hash;
    const { analytics } = await initTelemetry();
    const value = await hash;
    // The user may have changed meanwhile.
    if (userHash === hash) analytics?.setUserId(value);
  }

  return { initTelemetry, trackEvent, reportError, setTelemetryUser };
}
