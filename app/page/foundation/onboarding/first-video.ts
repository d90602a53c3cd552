/** The workspace offers a film after the first setup, as long as the app's session lasts. */
const offerKey = 'nimbrel.onboarding.getStartedVideo.pending';

export function offerFirstVideo(): void {
  try {
    sessionStorage.setItem(offerKey, '1');
  } catch {
    // Then the video is found in the help center only.
  }
}

export function isFirstVideoOffered(): boolean {
  try {
    return sessionStorage.getItem(offerKey) === '1';
  } catch {
    return false;
  }
}

/** It was shown: the user opens it or not. */
export function endFirstVideoOffer(): void {
  try {
    sessionStorage.removeItem(offerKey);
  } catch {
    // Where nothing can be removed, nothing was kept either.
  }
}
