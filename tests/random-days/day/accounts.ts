/** The user's accounts. Some have the same broker, and some of these also the same mode. */
export const ACCOUNTS = [
  'simulation',
  'alpaca',
  'alpacaOther',
  'alpacaLive',
  'ib',
  'ibOther',
] as const;
export type AccountId = (typeof ACCOUNTS)[number];
