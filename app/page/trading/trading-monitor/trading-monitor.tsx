import { useEffect, useState, type ReactNode } from 'react';
import { tradingApi } from '../../foundation/api';
import { useStore } from '../../foundation/store';
import { classNames, Spinner } from '../../foundation/ui';
import { CalendarCard } from './calendar-card';
import { DaySection } from './day-section';
import { ExecutionsCard } from './executions-card';
import { MonitorHeader } from './monitor-header';
import { createMonitorStore } from './monitor-store';
import { MonthBand } from './month-band';
import { MonthFigures } from './month-figures';

/** Past trading performance by month and by day. In English only. */
export function TradingMonitor() {
  const [store] = useState(() => createMonitorStore(tradingApi));
  const state = useStore(store);
  useEffect(() => void store.open(), [store]);

  const { summary, monthly, pageError } = state;
  const isOtherDay =
    (summary?.date ?? '') !== state.selectedDate ||
    (summary?.symbol ?? state.selectedSymbol) !== state.selectedSymbol;
  return (
    <div
      lang="en"
      // Keeps English text left-to-right in a Hebrew workspace.
      dir="ltr"
      className="mx-auto flex min-h-full max-w-[1600px] flex-col gap-4 px-6 py-5"
    >
      {summary === undefined ? (
        <div className="m-auto">
          <Spinner label="Loading trading performance…" />
        </div>
      ) : (
        <MonitorHeader state={state} store={store} />
      )}
      {pageError && (
        <p role="alert" className="text-loss">
          {pageError}
        </p>
      )}
      {summary?.warnings.map((warning) => (
        <p key={warning} role="status" className="text-warn">
          Trades may be missing. {warning}
        </p>
      ))}
      {(summary || monthly) && (
        <>
          <Awaited isPending={!monthly && state.selectedMonth !== ''}>
            <MonthBand state={state} store={store} />
            <MonthFigures totals={monthly?.totals} />
          </Awaited>
          <CalendarCard state={state} store={store} />
        </>
      )}
      {summary && (
        <Awaited isPending={isOtherDay}>
          <DaySection state={state} summary={summary} />
          <ExecutionsCard trades={summary.trades} date={summary.date ?? ''} />
        </Awaited>
      )}
    </div>
  );
}

/** Fades its content when loading takes long. */
function Awaited({ isPending, children }: { isPending: boolean; children: ReactNode }) {
  return (
    <div
      aria-busy={isPending}
      className={classNames(
        'flex flex-col gap-4 transition-opacity',
        isPending && 'opacity-40 delay-150',
      )}
    >
      {children}
    </div>
  );
}
