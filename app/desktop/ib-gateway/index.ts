/** Starts IB Gateway, where the user then signs in to Interactive Brokers. */
import { isDemoRun } from '../../platform/demo';
import { createLogger } from '../../platform/logger';
import type { IBGatewayActionResult } from '../../shared/desktop-bridge';
import { openOnMac, stopOnMac } from './mac';
import type { GatewaySystem } from './system';
import { openOnWindows, stopOnWindows } from './windows';

export { getGatewaySystem } from './system';

const logger = createLogger('IB Gateway');

/** A stopped IB Gateway needs a moment to free its port. */
const PAUSE_AFTER_STOP_MS = 2_000;

const platforms: Partial<
  Record<
    NodeJS.Platform,
    {
      stop: (system: GatewaySystem) => Promise<void>;
      /** Returns what was opened. */
      open: (system: GatewaySystem) => Promise<string>;
    }
  >
> = {
  darwin: { stop: stopOnMac, open: openOnMac },
  win32: { stop: stopOnWindows, open: openOnWindows },
};

/** Doesn't wait for IB Gateway to be ready. */
export async function runIBGatewayAction(
  action: IBGatewayActionResult['action'],
  system: GatewaySystem,
): Promise<IBGatewayActionResult> {
  const { platform, env } = system;
  if (isDemoRun(env)) {
    throw new Error('The demo neither starts nor ends IB Gateway: it trades at its own stand-in.');
  }
  const controls = platforms[platform];
  if (!controls) {
    throw new Error('IB Gateway desktop controls are available on macOS and Windows.');
  }
  logger.info(`${action} requested from renderer.`);
  if (action === 'restart') {
    await controls.stop(system);
    await system.pause(PAUSE_AFTER_STOP_MS);
  }
  const launchedPath = await controls.open(system);
  const request = action === 'open' ? 'launch' : 'restart';
  return {
    success: true,
    action,
    platform,
    launchedPath,
    message: `IB Gateway ${request} was requested. Sign in there if Interactive Brokers asks.`,
  };
}
