/*
 * Decides what the user gets to see: the onboarding wizard first, then whatever the auth gate lets
 * through, then the routed screens inside the workspace. Each gate wraps the next, so nothing
 * below the onboarding gate is mounted while the wizard shows. The routes come from the navigation
 * entries, each matched by path to an element in `screens`, plus one route for a single symbol and
 * two redirects.
 */
import type { ReactNode } from 'react';
import { BrowserRouter, Navigate, Route, Routes } from 'react-router';
import { AuthGate } from '../foundation/auth';
import { navigationEntries } from '../foundation/layout';
import { lazyPanel } from '../foundation/ui';
import { DeskProvider, WatchlistScreen } from '../watchlist';
import { OnboardingGate } from './onboarding-gate';
import { ScreenViewTracker } from './screen-view-tracker';
import { Workspace } from './workspace';

/**
 * These are made once, at module level. Made during a render, each would be a new component type
 * every time, and React would remount the screen and lose its state.
 */
const StockScannerPage = lazyPanel(
  async () => (await import('../research/scanner/stock-scanner-page')).StockScannerPage,
);
const ChartPage = lazyPanel(async () => (await import('../charts/studio')).ChartPage);
const SettingsPage = lazyPanel(async () => (await import('../settings')).SettingsPage);
const AiResearchPage = lazyPanel(
  async () => (await import('../research/ai-research')).AiResearchPage,
);
const TradingMonitor = lazyPanel(
  async () => (await import('../trading/trading-monitor')).TradingMonitor,
);

/** Screens by path. All but the watchlist, which is the start screen, load on first visit. */
const screens: Record<(typeof navigationEntries)[number]['path'], ReactNode> = {
  '/stock-scanner': <StockScannerPage />,
  '/chart': <ChartPage />,
  '/settings': <SettingsPage />,
  '/ai-research': <AiResearchPage />,
  '/trading-monitor': <TradingMonitor />,
  '/watchlist': <WatchlistScreen />,
};

/** Redirects replace the history entry, so that "Back" works. */
export function AppRoot() {
  // The tracker and `Workspace` both call `useLocation`, so they have to stay inside
  // `BrowserRouter`. The `*` route also catches `/`, which is how a plain start ends at the
  // watchlist.
  return (
    <OnboardingGate>
      <AuthGate>
        <DeskProvider>
          <BrowserRouter>
            <ScreenViewTracker />
            <Workspace>
              <Routes>
                {navigationEntries.map(({ path }) => (
                  <Route key={path} path={path} element={screens[path]} />
                ))}
                <Route path="/ai-research/:symbol" element={<AiResearchPage />} />
                <Route path="/research" element={<Navigate to="/ai-research" replace />} />
                <Route path="*" element={<Navigate to="/watchlist" replace />} />
              </Routes>
            </Workspace>
          </BrowserRouter>
        </DeskProvider>
      </AuthGate>
    </OnboardingGate>
  );
}
