/** The user's accounts. Some have the same broker, and two of them also the same mode. */
export const ACCOUNTS = ['simulation', 'alpaca', 'alpacaOther', 'alpacaLive', 'ib'] as const;
export type AccountId = (typeof ACCOUNTS)[number];
