import type { AppSettings } from '../app-settings';
import type { TradingMode } from '../shared/onboarding';

/** Where a pair of Alpaca keys is tested. */
export interface AlpacaTestTarget {
  tradingMode: TradingMode;
  baseUrl: string;
}

/** The brokers build on this area, so what it needs of them is handed in. */
export interface OnboardingRouteOptions {
  settings: Pick<AppSettings, 'readSavedSettings' | 'mergeAndWriteSettings' | 'beginSave'>;
  resolveAlpacaTestTarget: (mode: string) => AlpacaTestTarget;
  /** Changes whenever the active broker, IB's host or its port does. */
  describeIbConnection: () => string;
  resetIBService: (reason: string) => void;
  /** Until the account has been read, the port alone would decide between paper and live. */
  noteIbTradingMode: (mode: TradingMode) => void;
  /** Tells the services that hold on to settings to read them again. */
  refreshRuntime: () => void;
}
