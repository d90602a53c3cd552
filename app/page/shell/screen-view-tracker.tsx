/*
 * Renders nothing and reports a screen view on mount and whenever the path changes; a change of
 * just the query or hash doesn't count.
 */
import { useEffect } from 'react';
import { useLocation } from 'react-router';
import { trackEvent } from '../foundation/telemetry';

export function ScreenViewTracker() {
  const { pathname } = useLocation();
  useEffect(() => {
    trackEvent('screen_view', {
      feature: 'navigation',
      action: 'view',
      status: 'shown',
      screen_name: pathname,
      route: pathname,
    });
  }, [pathname]);
  return null;
}
