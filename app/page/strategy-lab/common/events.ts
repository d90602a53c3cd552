/** On `window`, after the lab window has changed or deleted a strategy. */
export const strategiesChanged = 'python-strategies-changed';
