import { useEffect, useState } from 'react';
import { useI18n } from '../foundation/i18n';
import { takeMission } from '../foundation/onboarding';
import { createDesk, DeskContext } from './desk/desk';
import { DeskWork } from './desk/desk-work';
import { startMission } from './panels/start-mission';
import { WatchlistLayout } from './panels/watchlist-layout';

/** The home screen. Each visit creates a new desk. */
export function WatchlistScreen() {
  const { t } = useI18n();
  const [desk] = useState(createDesk);
  useEffect(() => {
    const mission = takeMission();
    if (mission) startMission(desk, mission, t);
  }, [desk, t]);
  return (
    <DeskContext value={desk}>
      <DeskWork desk={desk} />
      <WatchlistLayout />
    </DeskContext>
  );
}
