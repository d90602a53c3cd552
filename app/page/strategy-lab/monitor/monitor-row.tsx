import { Check, FileText, Play, Square, X } from 'lucide-react';
import type { PythonStrategyMeta } from '../../../shared/python-strategies';
import { absentFigure, formatBarSize } from '../../foundation/format';
import { translateStarter, useI18n } from '../../foundation/i18n';
import { useStore } from '../../foundation/store';
import { IconButton, StatusDot } from '../../foundation/ui';
import { ActivityLog } from '../common/activity-log';
import { RunResult } from '../common/run-result';
import { SignedUsd } from '../common/stat-cell';
import { StrategyProblem } from '../common/strategy-problem';
import { isActive } from '../common/strategy-settings';
import type { Monitor } from './monitor-store';

function RowActions({ monitor, id }: { monitor: Monitor; id: string }) {
  const { t } = useI18n();
  const { store } = monitor;
  const { runningId, confirmingId, logOpenId } = useStore(store);
  const isRunning = runningId === id;

  if (confirmingId === id) {
    return (
      <>
        <span className="me-1 text-sm text-warn">{t('strategyMonitor.confirmStop')}</span>
        <IconButton
          size="small"
          tone="danger"
          label={t('strategyLab.stop')}
          disabled={isRunning}
          onClick={() => void monitor.deactivate(id)}
        >
          <Check size={14} />
        </IconButton>
        <IconButton
          size="small"
          label={t('strategyMonitor.cancel')}
          onClick={() => store.set({ confirmingId: null })}
        >
          <X size={14} />
        </IconButton>
      </>
    );
  }
  return (
    <>
      <IconButton
        size="small"
        label={t(isRunning ? 'strategyLab.running' : 'strategyLab.runNow')}
        busy={isRunning}
        onClick={() => void monitor.run(id)}
      >
        <Play size={13} />
      </IconButton>
      <IconButton
        size="small"
        label={t('strategyLab.log')}
        aria-pressed={logOpenId === id}
        onClick={() => store.set({ logOpenId: logOpenId === id ? null : id })}
      >
        <FileText size={13} />
      </IconButton>
      <IconButton
        size="small"
        className="text-warn!"
        label={t('strategyLab.stop')}
        disabled={isRunning}
        onClick={() => store.set({ confirmingId: id })}
      >
        <Square size={12} />
      </IconButton>
    </>
  );
}

export function MonitorRow({
  monitor,
  strategy,
}: {
  monitor: Monitor;
  strategy: PythonStrategyMeta;
}) {
  const { t, language } = useI18n();
  const { id, name, symbol, deployment, performance } = strategy;
  const bars = formatBarSize(strategy.barSize, language);
  const { runResults, logOpenId } = useStore(monitor.store);
  const isRunning = isActive(strategy);
  // An earlier run's error would hide what a stopped strategy still holds.
  const outcome = isRunning ? runResults.get(id) : undefined;
  return (
    <li className="flex flex-col gap-1 py-2 ps-4 pe-2">
      <div className="flex items-center gap-2.5">
        <span title={t(`strategyLab.status.${isRunning ? 'deployed' : 'draft'}`)} className="flex">
          <StatusDot tone={strategy.problem ? 'loss' : 'gain'} />
        </span>
        <bdi className="truncate font-medium">{translateStarter(t, name)}</bdi>
        <div className="ms-auto flex shrink-0 items-center gap-1">
          {isRunning && <RowActions monitor={monitor} id={id} />}
        </div>
      </div>
      <div className="flex flex-wrap items-center gap-x-3 ps-4 text-sm text-muted">
        <span className="figure">
          {symbol ?? absentFigure} · {bars} · {deployment?.sessionStart}–{deployment?.sessionEnd}
          {performance && performance.trades > 0 && (
            <>
              {' | '}
              <SignedUsd amount={performance.totalPnl} isEstimated={performance.isEstimated} />{' '}
              {performance.wins}/{performance.trades} {performance.winRate}%
            </>
          )}
        </span>
        {outcome && <RunResult strategy={strategy} outcome={outcome} />}
        {!(outcome?.error && strategy.problem) && (
          <StrategyProblem
            strategy={strategy}
            onTradeHere={() => void monitor.moveHere(strategy)}
          />
        )}
      </div>
      {isRunning && logOpenId === id && <ActivityLog strategyId={id} />}
    </li>
  );
}
