import type { Studio } from '../state/studio';
import type { StudioState } from '../types';

/** Props of components that both show and change the studio's state. */
export interface StudioProps {
  studio: Studio;
  state: StudioState;
}
