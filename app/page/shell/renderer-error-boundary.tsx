/*
 * Catches errors thrown while rendering anything below it, reports them as fatal and puts a plain
 * notice in place of the app. Errors in event handlers and promises don't reach a boundary;
 * `reportStrayErrors` listens for those.
 */
import { Component, type ErrorInfo, type ReactNode } from 'react';
import { reportError } from '../foundation/telemetry';

interface Props {
  children: ReactNode;
}

/** Outside of all providers, including translation, so its screen is in English. */
export class RendererErrorBoundary extends Component<Props, { failed: boolean }> {
  override state = { failed: false };

  /**
   * React calls this first, to render the notice, and `componentDidCatch` after that has been
   * committed, which is where side effects such as reporting belong. Nothing sets `failed` back,
   * so the notice stays until the page is reloaded.
   */
  static getDerivedStateFromError() {
    return { failed: true };
  }

  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo) {
    reportError(error, {
      source: 'renderer_error_boundary',
      fatal: true,
      componentStack,
      context: { feature: 'renderer', action: 'render_failure', status: 'failed' },
    });
  }

  override render() {
    if (!this.state.failed) return this.props.children;
    return (
      <div role="alert" lang="en" className="fixed inset-0 grid place-items-center bg-bar p-6">
        <div className="window-bar fixed inset-x-0 top-0 h-header" />
        <div className="max-w-md rounded-lg border border-loss/40 bg-card px-8 py-7 text-center shadow-dialog">
          <h1 className="text-xl font-semibold">Nimbrel hit a renderer error.</h1>
          <p className="mt-2 text-lg text-soft">Restart the app to restore the workspace.</p>
        </div>
      </div>
    );
  }
}
