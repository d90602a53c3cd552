import { readStoredText, removeStored, writeStoredText } from '../store';

/** After the first setup the workspace offers a video, until the window closes. */
const offerKey = 'nimbrel.onboarding.getStartedVideo.pending';

export function offerFirstVideo(): void {
  writeStoredText(offerKey, '1', 'session');
}

export function isFirstVideoOffered(): boolean {
  return readStoredText(offerKey, 'session') === '1';
}

/** Call once the offer was shown, whether or not the user opened the video. */
export function endFirstVideoOffer(): void {
  removeStored(offerKey, 'session');
}
