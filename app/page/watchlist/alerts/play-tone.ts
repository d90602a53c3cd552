import { createLogger } from '../../foundation/logger';
import { getSharedAudioContext } from '../../trading';

/** The notes of each tone: hertz, gain, and when each begins and how long it lasts, in seconds. */
const tones = {
  confirmed: [
    { frequency: 880, loudness: 0.3, startsAfter: 0, length: 0.15 },
    { frequency: 1046.5, loudness: 0.3, startsAfter: 0.15, length: 0.2 },
  ],
  candidate: [{ frequency: 660, loudness: 0.2, startsAfter: 0, length: 0.2 }],
};

export type AlertTone = keyof typeof tones;

/** A gain can't fall to nothing in this form of curve. */
const SILENCE = 0.01;

/** Where there is no sound, nothing happens. */
export async function playAlertTone(kind: AlertTone): Promise<void> {
  const context = getSharedAudioContext();
  if (!context) return;
  try {
    // It waits for the user's first click.
    if (context.state === 'suspended') await context.resume();
    for (const { frequency, loudness, startsAfter, length } of tones[kind]) {
      const start = context.currentTime + startsAfter;
      const gain = new GainNode(context, { gain: loudness });
      gain.gain.setValueAtTime(loudness, start);
      gain.gain.exponentialRampToValueAtTime(SILENCE, start + length);
      const note = new OscillatorNode(context, { frequency });
      note.connect(gain).connect(context.destination);
      note.start(start);
      note.stop(start + length);
    }
  } catch (error) {
    createLogger('WatchList').error('Error playing alert sound:', error);
  }
}
