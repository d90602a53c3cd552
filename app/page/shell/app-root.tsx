import { BrowserRouter, Navigate, Route, Routes } from 'react-router';
import { AuthGate } from '../foundation/auth';
import { ComingScreen } from './coming-screen';
import { ScreenViewTracker } from './screen-view-tracker';
import { screenLinks } from './screens';
import { WorkspaceFrame } from './workspace-frame';

/** Addresses that lead elsewhere leave no trace in the history. */
export function AppRoot() {
  return (
    <AuthGate>
      <BrowserRouter>
        <ScreenViewTracker />
        <WorkspaceFrame>
          <Routes>
            {screenLinks.map(({ id, path }) => (
              <Route key={id} path={path} element={<ComingScreen id={id} />} />
            ))}
            <Route path="/ai-research/:symbol" element={<ComingScreen id="aiResearch" />} />
            <Route path="/research" element={<Navigate to="/ai-research" replace />} />
            <Route path="*" element={<Navigate to="/watchlist" replace />} />
          </Routes>
        </WorkspaceFrame>
      </BrowserRouter>
    </AuthGate>
  );
}
