/** Dispatched on `window` after the lab window or the copilot has changed or deleted a strategy. */
export const strategiesChanged = 'python-strategies-changed';

/** Makes the strategy monitor reload now instead of at its next poll. */
export function announceStrategiesChanged(): void {
  window.dispatchEvent(new Event(strategiesChanged));
}
