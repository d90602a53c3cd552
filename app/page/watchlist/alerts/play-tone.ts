import { createLogger } from '../../foundation/logger';
import { getSharedAudioContext } from '../../trading';

/** Two rising notes: hertz, and when each begins and how long it lasts, in seconds. */
const notes = [
  { frequency: 880, startsAfter: 0, length: 0.15 },
  { frequency: 1046.5, startsAfter: 0.15, length: 0.2 },
];
const LOUDNESS = 0.3;
/** A gain can't fall to nothing in this form of curve. */
const SILENCE = 0.01;

/** The tone of a fired alert. Where there is no sound, nothing happens. */
export async function playAlertTone(): Promise<void> {
  const context = getSharedAudioContext();
  if (!context) return;
  try {
    // It waits for the user's first click.
    if (context.state === 'suspended') await context.resume();
    for (const { frequency, startsAfter, length } of notes) {
      const start = context.currentTime + startsAfter;
      const gain = new GainNode(context, { gain: LOUDNESS });
      gain.gain.setValueAtTime(LOUDNESS, start);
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
