import { ChartSpline, RefreshCw } from 'lucide-react';
import type { ReactNode } from 'react';
import { absentFigure } from '../../foundation/format';
import { Button, SelectField, StatusDot } from '../../foundation/ui';
import { dayLabel, scopeLabel } from './labels';
import type { MonitorProps, MonitorState } from './monitor-store';

function syncLabel({ summary, monthly, syncing }: MonitorState): string {
  if (syncing) return 'Syncing…';
  const isSimulation = [summary, monthly].some((reply) => reply?.broker === 'simulation');
  return isSimulation ? 'Refresh Simulation' : 'Sync Trades';
}

function Readout({ name, children }: { name: ReactNode; children: ReactNode }) {
  return (
    <div className="flex gap-1">
      <dt className="flex items-center gap-2">{name}</dt>
      <dd className="text-soft">
        <bdi>{children}</bdi>
      </dd>
    </div>
  );
}

/** The account, the time of the last sync, and the symbol filter. */
export function MonitorHeader({ state, store }: MonitorProps) {
  const { summary, monthly, selectedSymbol, selectedDate, symbolChoices, syncing } = state;
  const updatedAt = summary?.updatedAt;
  const hasChoices = symbolChoices.length > 0;
  return (
    <header className="flex items-center gap-4">
      <span
        aria-hidden
        className="grid size-11 shrink-0 place-items-center rounded-md bg-accent/15 text-accent"
      >
        <ChartSpline size={22} />
      </span>
      <div className="min-w-0 flex-1">
        <h1 className="text-xl font-semibold">Trading Monitor</h1>
        <dl className="mt-0.5 flex flex-wrap items-center gap-x-3 text-sm text-muted">
          <Readout
            name={
              <>
                <StatusDot tone={updatedAt ? 'gain' : 'neutral'} /> Synced
              </>
            }
          >
            {updatedAt ? new Date(updatedAt).toLocaleString() : 'Never'}
          </Readout>
          <Readout name="Scope:">{scopeLabel(selectedSymbol)}</Readout>
          <Readout name="Day:">{dayLabel(selectedDate)}</Readout>
          <Readout name="Broker:">
            {summary?.brokerLabel ?? monthly?.brokerLabel ?? absentFigure}
          </Readout>
        </dl>
      </div>
      <div className="flex shrink-0 items-center gap-2">
        <SelectField
          label="Symbol"
          labelHidden
          value={hasChoices ? selectedSymbol : ''}
          onChange={(symbol) => void store.changeSymbol(symbol)}
          options={
            hasChoices
              ? symbolChoices.map((symbol) => ({ value: symbol, label: scopeLabel(symbol) }))
              : [{ value: '', label: 'No symbols' }]
          }
          className="w-32"
        />
        <Button
          icon={<RefreshCw size={14} />}
          busy={syncing}
          onClick={() => void store.syncTrades()}
          className="border-accent/30! bg-accent/15! text-accent! hover:bg-accent/22!"
        >
          {syncLabel(state)}
        </Button>
      </div>
    </header>
  );
}
