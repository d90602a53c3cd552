import { useEffect } from 'react';
import { useI18n } from '../foundation/i18n';
import { takeMission } from '../foundation/onboarding';
import { useDesk } from './desk/desk';
import { showScreen } from './desk/show-screen';
import { startMission } from './panels/start-mission';
import { WatchlistLayout } from './panels/watchlist-layout';

/** The home screen. It shows the desk, whose work goes on when the user leaves. */
export function WatchlistScreen() {
  const { t } = useI18n();
  const desk = useDesk();
  useEffect(() => showScreen(desk), [desk]);
  useEffect(() => {
    const mission = takeMission();
    if (mission) startMission(desk, mission, t);
  }, [desk, t]);
  return <WatchlistLayout />;
}
