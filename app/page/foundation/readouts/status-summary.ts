import type { Tone } from '../ui';

type StatusIntent = 'online' | 'warning' | 'offline' | 'checking' | 'paper' | 'live' | 'neutral';

/** A short status of one part of the workspace. */
export interface StatusSummary {
  /** Its name on the screen is the text `layout.<kind>`. */
  kind: 'broker' | 'account' | 'marketData' | 'marketFeed' | 'marketSession';
  label: string;
  detail: string;
  intent: StatusIntent;
  /** The broker or data provider, if known. */
  provider?: string;
  /** The screen where the user can mend it. */
  path?: string;
}

export const intentTones: Readonly<Record<StatusIntent, Tone>> = {
  online: 'accent',
  warning: 'caution',
  offline: 'loss',
  checking: 'info',
  paper: 'info',
  live: 'caution',
  neutral: 'closed',
};

export const summaryOf =
  (kind: StatusSummary['kind']) =>
  (label: string, detail: string, intent: StatusIntent, provider?: string): StatusSummary => ({
    kind,
    label,
    detail,
    intent,
    provider,
  });

const MAX_DETAIL_LENGTH = 72;

/** Clamps an external status text, or returns the fallback when it is empty. */
export function clampStatusDetail(text: string | null | undefined, fallback: string): string {
  const detail = (text || fallback).trim();
  return detail.length > MAX_DETAIL_LENGTH
    ? `${detail.slice(0, MAX_DETAIL_LENGTH - 3)}...`
    : detail;
}
