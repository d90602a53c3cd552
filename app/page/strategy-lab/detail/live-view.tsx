import { Clock, Play, Square } from 'lucide-react';
import type {
  PythonStrategyMeta,
  StrategyPerformanceView,
} from '../../../shared/python-strategies';
import { absentFigure } from '../../foundation/format';
import { useI18n } from '../../foundation/i18n';
import { Badge, Button } from '../../foundation/ui';
import { ActivityLog } from '../common/activity-log';
import { formatSignedUsd, formatUsd, toneOfPnl } from '../common/money';
import { RunResult } from '../common/run-result';
import { StatCell } from '../common/stat-cell';
import { StrategyProblem } from '../common/strategy-problem';
import type { StrategyActions } from './use-strategy-actions';

const LOG_POLL_MS = 10_000;

function Performance({ performance }: { performance: StrategyPerformanceView }) {
  const { t } = useI18n();
  const { trades, wins, winRate, totalPnl, avgPnl, profitFactor, maxDrawdown, isEstimated } =
    performance;
  return (
    <div className="flex flex-col gap-2 rounded-md border border-line p-3">
      <div className="flex items-baseline justify-between gap-2">
        <h5 className="font-medium">{t('strategyLab.perf.title')}</h5>
        <span className="text-sm text-muted">{t('strategyLab.perf.sinceDeploy')}</span>
      </div>
      {trades === 0 ? (
        <p className="text-sm text-muted">{t('strategyLab.perf.none')}</p>
      ) : (
        <dl className="grid grid-cols-3 gap-2 lg:grid-cols-6">
          <StatCell
            label={t('strategyLab.perf.netPnl')}
            value={formatSignedUsd(totalPnl, isEstimated)}
            tone={toneOfPnl(totalPnl)}
          />
          <StatCell
            label={t('strategyLab.perf.trades')}
            value={`${wins}/${trades}`}
            sub={t('strategyLab.perf.won', { wins })}
          />
          <StatCell label={t('strategyLab.perf.winRate')} value={`${winRate}%`} />
          <StatCell
            label={t('strategyLab.perf.avgTrade')}
            value={formatSignedUsd(avgPnl, isEstimated)}
            tone={toneOfPnl(avgPnl)}
          />
          <StatCell
            label={t('strategyLab.perf.profitFactor')}
            value={profitFactor?.toFixed(2) ?? absentFigure}
          />
          <StatCell
            label={t('strategyLab.perf.maxDd')}
            value={formatUsd(maxDrawdown)}
            tone={maxDrawdown > 0 ? 'neg' : 'neutral'}
          />
        </dl>
      )}
      {isEstimated && <p className="text-sm text-muted">{t('strategyLab.perf.estimated')}</p>}
    </div>
  );
}

/** An active strategy's schedule, results and log. */
export function LiveView({
  strategy,
  actions,
}: {
  strategy: PythonStrategyMeta;
  actions: StrategyActions;
}) {
  const { t } = useI18n();
  const { id, deployment, performance } = strategy;
  const { isBusy, lastRun } = actions;
  return (
    <>
      <p className="flex flex-wrap items-center gap-2 text-sm text-soft">
        <Clock size={13} aria-hidden />
        {t('strategyLab.everySecs', { secs: deployment?.evaluateEverySecs })} ·
        <span className="figure">
          {deployment?.sessionStart}–{deployment?.sessionEnd} ET
        </span>
        {deployment?.ignoreOpenPosition && (
          <Badge tone="warn">{t('strategyLab.ignoreOpenPositionActive')}</Badge>
        )}
      </p>
      {!(lastRun?.outcome.error && strategy.problem) && (
        <StrategyProblem strategy={strategy} onTradeHere={() => void actions.moveHere(strategy)} />
      )}
      {performance && <Performance performance={performance} />}
      {lastRun && <RunResult strategy={strategy} outcome={lastRun.outcome} />}
      <div className="flex gap-2">
        <Button icon={<Play size={13} />} disabled={isBusy} onClick={() => void actions.runNow()}>
          {t(isBusy ? 'strategyLab.running' : 'strategyLab.runNow')}
        </Button>
        <Button
          className="text-warn!"
          icon={<Square size={12} />}
          disabled={isBusy}
          onClick={() => void actions.deactivate()}
        >
          {t('strategyLab.stop')}
        </Button>
      </div>
      <h5 className="-mb-1.5 text-sm font-medium text-soft">{t('strategyLab.log')}</h5>
      <ActivityLog strategyId={id} pollMs={LOG_POLL_MS} reloadKey={lastRun?.count} />
    </>
  );
}
