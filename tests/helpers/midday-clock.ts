import { runInThisContext } from 'node:vm';
import { etDateOf, etToInstant } from '../../app/shared/market-time';

const HALF_DAY_MS = 12 * 3_600_000;

/**
 * Sets this test file's clock back to the last noon in New York, from where it runs on. For tests
 * that need a day's worth of bars, which the real day lacks just after midnight. Returns what puts
 * the server and a page on the same clock.
 */
export function startMiddayClock() {
  const now = Date.now();
  const offsetMs = etToInstant(etDateOf(now - HALF_DAY_MS)!, '12:00')! - now;
  const script = `{
    const { now: realNow } = Date;
    const now = () => realNow() + ${offsetMs};
    globalThis.Date = new Proxy(Date, {
      construct: (target, values, type) => Reflect.construct(target, values.length ? values : [now()], type),
      get: (target, name) => (name === 'now' ? now : target[name]),
    });
  }`;
  runInThisContext(script);
  return {
    /** For `startServer`. */
    env: { NODE_OPTIONS: `--import=data:text/javascript,${encodeURIComponent(script)}` },
    /** For `page.addInitScript`. */
    script,
  };
}
