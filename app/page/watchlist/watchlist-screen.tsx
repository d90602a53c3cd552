import { useState } from 'react';
import { createDesk, DeskContext } from './desk/desk';
import { DeskWork } from './desk/desk-work';
import { WatchlistLayout } from './panels/watchlist-layout';

/** The home screen. Each visit creates a new desk. */
export function WatchlistScreen() {
  const [desk] = useState(createDesk);
  return (
    <DeskContext value={desk}>
      <DeskWork desk={desk} />
      <WatchlistLayout />
    </DeskContext>
  );
}
