/** Labels and colours of the account types. Live accounts are amber, as in the header. */
export const accountKinds = {
  simulation: { text: 'layout.simulation', tone: 'accent' },
  paper: { text: 'layout.paper', tone: 'info' },
  live: { text: 'layout.live', tone: 'caution' },
  notConfigured: { text: 'layout.notConfigured', tone: 'loss' },
  unknown: { text: 'layout.unknown', tone: 'caution' },
} as const;
