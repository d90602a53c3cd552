import type { AppSettings } from '../app-settings';
import type { TradingMode } from '../shared/onboarding';

/** The endpoint that tests Alpaca keys. */
export interface AlpacaTestTarget {
  tradingMode: TradingMode;
  baseUrl: string;
}

/** Passed in, because the broker area imports this one. */
export interface OnboardingRouteOptions {
  settings: Pick<AppSettings, 'readSavedSettings' | 'mergeAndWriteSettings' | 'beginSave'>;
  resolveAlpacaTestTarget: (mode: string) => AlpacaTestTarget;
  /** Reconnects to Interactive Brokers if needed. */
  followIbSettings: (reason: string) => void;
  /** Until the account is known, paper or live would depend on the port alone. */
  noteIbTradingMode: (mode: TradingMode) => void;
  /** Makes services that cache settings reload them. */
  refreshRuntime: () => void;
}
