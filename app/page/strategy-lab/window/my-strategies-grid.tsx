/*
 * Draws the strategies as a grid of cards and reports the id of the one clicked. It holds no
 * state: the caller passes the list and decides what a selection does. One flag, whether a
 * strategy is active, steers most of a card, from its result line to its call to action.
 */
import { ArrowRight, ChartLine } from 'lucide-react';
import type { PythonStrategyMeta } from '../../../shared/python-strategies';
import { absentFigure, formatBarSize } from '../../foundation/format';
import { translateStarter, useI18n } from '../../foundation/i18n';
import { SignedUsd } from '../common/stat-cell';
import { StatusBadge } from '../common/status-badge';
import { StrategyProblem } from '../common/strategy-problem';
import { isActive } from '../common/strategy-settings';

/**
 * The whole card is one button, so its content is built from inline elements, and nothing placed
 * inside it may be clickable itself.
 */
function StrategyCard({
  strategy,
  onSelect,
}: {
  strategy: PythonStrategyMeta;
  onSelect: () => void;
}) {
  const { t, language } = useI18n();
  const { symbol, barSize, performance } = strategy;
  const name = translateStarter(t, strategy.name);
  const description = translateStarter(t, strategy.description);
  // An active strategy gets the "view" label, and its result line once it has at least one trade;
  // with 0 trades the line is left out. An inactive one gets the backtest label with the chart
  // icon, even if it has performance figures.
  const active = isActive(strategy);
  return (
    <button
      type="button"
      onClick={onSelect}
      className="flex min-w-0 flex-col items-start gap-1.5 rounded-md border border-line bg-raised p-4 text-start transition-colors hover:border-line-strong hover:bg-track"
    >
      <span className="flex w-full items-center justify-between gap-2">
        <bdi title={name} className="truncate font-semibold">
          {name}
        </bdi>
        <StatusBadge strategy={strategy} />
      </span>
      <span className="figure text-sm text-muted">
        {symbol ?? absentFigure} · {formatBarSize(barSize, language)}
      </span>
      {description && <bdi className="line-clamp-2 text-sm text-soft">{description}</bdi>}
      {active && performance && performance.trades > 0 && (
        <span className="text-sm text-soft">
          <SignedUsd amount={performance.totalPnl} isEstimated={performance.isEstimated} /> ·{' '}
          {t('strategyLab.card.perfLine', { wins: performance.wins, trades: performance.trades })}
        </span>
      )}
      <StrategyProblem strategy={strategy} />
      <span className="mt-auto flex items-center gap-1.5 pt-1.5 text-sm font-medium text-accent">
        {!active && <ChartLine size={13} aria-hidden />}
        {t(active ? 'strategyLab.card.view' : 'strategyLab.card.backtestCta')}
        <ArrowRight size={13} aria-hidden className="rtl:rotate-180" />
      </span>
    </button>
  );
}

/**
 * Keeps the order of the list. Ids must be unique, because they serve as React keys; an empty list
 * gives an empty grid.
 */
export function MyStrategiesGrid({
  strategies,
  onSelect,
}: {
  strategies: PythonStrategyMeta[];
  onSelect: (id: string) => void;
}) {
  return (
    <div className="grid gap-3 sm:grid-cols-2 lg:grid-cols-3">
      {strategies.map((strategy) => (
        <StrategyCard
          key={strategy.id}
          strategy={strategy}
          onSelect={() => onSelect(strategy.id)}
        />
      ))}
    </div>
  );
}
