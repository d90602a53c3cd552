import { useCallback, useEffect, useRef, useState } from 'react';
import type { AccountName } from '../../../shared/broker-records';
import type {
  DailyBriefingJob,
  DailyBriefingPhase,
  DailyBriefingRecord,
} from '../../../shared/daily-briefings';
import { isRecord } from '../../../shared/value-readers';
import { fetchLatestDailyBriefing } from '../../foundation/api';
import { translateCodedText, useI18n } from '../../foundation/i18n';
import { createStore, readStored, useStore, writeStored } from '../../foundation/store';
import { runBriefJob } from './run-brief-job';

/** The last brief that the user saw, and whether it was collapsed. */
const READ_STATE_KEY = 'nimbrel.dailyBriefing.readState.v1';

function saveDailyBriefingReadState(state: { briefingId: string; collapsed: boolean }): void {
  writeStored(READ_STATE_KEY, state);
}

function wasLeftOpen({ id }: DailyBriefingRecord): boolean {
  const stored = readStored(READ_STATE_KEY);
  return isRecord(stored) && stored['briefingId'] === id && stored['collapsed'] !== true;
}

const initialState = {
  record: null as DailyBriefingRecord | null,
  /** The current phase of the day, if the record is from an earlier one. */
  newerPhase: null as DailyBriefingPhase | null,
  isLoading: true,
  /** Null unless a brief is being generated. */
  jobPhase: null as DailyBriefingJob['phase'] | null,
  error: null as string | null,
  isCollapsed: true,
  /** Just finished, and not scrolled into view yet. */
  isUnseen: false,
};

/** Loads the latest brief in the page's language, and generates one on request. */
export function useDailyBrief(
  buildBriefingContext: () => object,
  account: AccountName | undefined,
) {
  const { t, language } = useI18n();
  const [brief] = useState(() => createStore(initialState));
  /** Aborted on unmount and when the language changes. */
  const work = useRef<AbortSignal>(null);

  useEffect(() => {
    const abort = new AbortController();
    work.current = abort.signal;
    brief.set(initialState);
    fetchLatestDailyBriefing(language).then(
      ({ briefing: record, isCurrentPhase, phaseInfo }) => {
        if (abort.signal.aborted) return;
        brief.set({
          isLoading: false,
          record,
          newerPhase: isCurrentPhase ? null : phaseInfo.phase,
        });
        if (record) brief.set({ isCollapsed: !wasLeftOpen(record) });
      },
      () => {
        if (!abort.signal.aborted) brief.set({ isLoading: false, error: t('briefing.error') });
      },
    );
    return () => abort.abort();
  }, [brief, language, t]);

  async function generateDailyBrief(forceRefresh = false): Promise<void> {
    const signal = work.current;
    if (!signal || brief.get().jobPhase) return;
    brief.set({ error: null, jobPhase: 'queued' });
    const request = { language, account, context: buildBriefingContext(), forceRefresh };
    const job = await runBriefJob(request, (jobPhase) => brief.set({ jobPhase }), signal).catch(
      () => null,
    );
    if (signal.aborted) return;
    const { result: record, error, code, values } = job ?? {};
    if (!record) {
      const reason = { text: error || t('briefing.error'), code, values };
      return brief.set({ jobPhase: null, error: translateCodedText(t, reason) });
    }
    brief.set({ jobPhase: null, record, newerPhase: null, isUnseen: true });
    // The user may have closed the card meanwhile.
    saveDailyBriefingReadState({ briefingId: record.id, collapsed: brief.get().isCollapsed });
  }

  function toggle(): void {
    const { record, isCollapsed } = brief.get();
    brief.set({ isCollapsed: !isCollapsed });
    if (record) saveDailyBriefingReadState({ briefingId: record.id, collapsed: !isCollapsed });
  }

  const markSeen = useCallback(() => brief.set({ isUnseen: false }), [brief]);

  return { ...useStore(brief), generateDailyBrief, toggle, markSeen };
}
