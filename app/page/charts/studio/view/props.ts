import type { Studio } from '../state/studio';
import type { StudioState } from '../types';

/** For the parts of the screen that both show and change the studio's state. */
export interface StudioProps {
  studio: Studio;
  state: StudioState;
}
