/*
 * Maps the phase of the US trading day to a translated label and a colour intent, with the New
 * York time as the detail.
 */
import { etTimeOf } from '../../../shared/market-time';
import type { Translate } from '../i18n';
import { summaryOf, type StatusSummary } from './status-summary';
import { readDayPhase, type DayPhase } from './day-phase';

/**
 * `satisfies` makes a phase without an entry a compile error, while `as const` keeps the label
 * keys literal for the translator.
 */
const phases = {
  premarket: { label: 'layout.sessionPremarket', intent: 'paper' },
  regular: { label: 'layout.sessionRegular', intent: 'online' },
  afterHours: { label: 'layout.sessionAfterHours', intent: 'paper' },
  closed: { label: 'layout.sessionClosed', intent: 'neutral' },
} as const satisfies Record<DayPhase, object>;

/** Summarizes the current US market session, including holidays and early closes. */
export function summarizeMarketSession(now: Date, t: Translate): StatusSummary {
  const { label, intent } = phases[readDayPhase(now)];
  return summaryOf('marketSession')(t(label), `${etTimeOf(now)?.slice(0, 5)} ET`, intent);
}
