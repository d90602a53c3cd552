/*
 * Shows the day's trades as a table under a row of totals. The executions pass through
 * groupExecutions, which makes one row per order, and those rows feed both the table and sumUpDay.
 * The panel keeps no data of its own: loading, errors and refreshing are up to the caller. During
 * a refresh the previous rows stay visible and only the button changes.
 */
import { RefreshCw } from 'lucide-react';
import { useMemo, type ReactNode } from 'react';
import { instrumentListing, instrumentName } from '../../../shared/instruments';
import type { DailyTradesView } from '../../foundation/api';
import {
  absentFigure,
  formatClock,
  formatMoney,
  formatPercent,
  roundHalfAwayFromZero,
} from '../../foundation/format';
import { BidiText, useI18n } from '../../foundation/i18n';
import {
  Badge,
  changeColor,
  classNames,
  IconButton,
  Notice,
  Panel,
  Spinner,
  Table,
  type Column,
} from '../../foundation/ui';
import { formatOrderPrice } from '../order-prices';
import {
  groupExecutions,
  isInDollars,
  sumUpDay,
  tagOf,
  type DailyTradeGroup,
} from './group-executions';

/**
 * Rounds first, so that the colour doesn't depend on fractions too small to be displayed. Null is
 * passed on as unknown.
 */
const resultColour = (result: number | null) =>
  changeColor(result === null ? null : roundHalfAwayFromZero(result));

/**
 * The class applies to the figure alone; the title stays muted.
 */
function Total({
  title,
  className,
  children,
}: {
  title: string;
  className: string;
  children: ReactNode;
}) {
  return (
    <div className="min-w-0 px-2 py-2 first:ps-4">
      <dt className="truncate text-xs text-muted">{title}</dt>
      <dd className={classNames('figure text-base font-semibold', className)}>{children}</dd>
    </div>
  );
}

/**
 * A hook because the titles need the translator, so it must run before any early return of the
 * panel. The columns are rebuilt on each render.
 */
function useColumns(
  findStrategyName: DailyTradesPanelProps['findStrategyName'],
): Column<DailyTradeGroup>[] {
  const { t } = useI18n();
  return [
    {
      key: 'symbol',
      title: t('dailyTrades.column.symbol'),
      cell: (order) => (
        <span className="figure font-semibold">
          {instrumentName(order)}
          {order.instrument && (
            <span className="block text-xs font-normal text-muted">
              {instrumentListing(order.instrument)}
            </span>
          )}
        </span>
      ),
    },
    {
      key: 'side',
      title: t('dailyTrades.column.side'),
      // Whatever isn't a BUY is shown as a sale.
      cell: ({ action }) => (
        <Badge tone={action === 'BUY' ? 'gain' : 'loss'}>
          {t(action === 'BUY' ? 'dailyTrades.side.buy' : 'dailyTrades.side.sell')}
        </Badge>
      ),
    },
    {
      key: 'quantity',
      title: t('dailyTrades.column.qty'),
      // The number of fills is added from two upwards, as in 300 (2f).
      cell: ({ quantity, fillCount }) => (
        <span className="figure">
          {quantity.toLocaleString('en-US')}
          {fillCount > 1 && <span className="text-xs text-muted"> ({fillCount}f)</span>}
        </span>
      ),
    },
    {
      key: 'price',
      title: t('dailyTrades.column.avgPrice'),
      // An order without an instrument passes no currency; isInDollars counts such orders as
      // dollars.
      cell: ({ avgPrice, instrument }) => (
        <span className="figure">{formatOrderPrice(avgPrice, instrument?.currency)}</span>
      ),
    },
    {
      key: 'time',
      title: t('dailyTrades.column.time'),
      // Null means that none of the order's fills had a readable time.
      cell: ({ time }) => (
        <span className="figure">{time === null ? absentFigure : formatClock(time)}</span>
      ),
    },
    {
      key: 'reference',
      title: t('dailyTrades.column.ref'),
      cell: ({ orderRef }) => {
        if (!orderRef) return absentFigure;
        const { text, tone } = tagOf(orderRef);
        const strategy = findStrategyName?.(orderRef);
        // MAN is the tag for references without a known keyword, so it would be misleading beside
        // a strategy's name and is dropped there. For a known strategy,
        // "strategy:s1:TSLA:2026-12-23" shows just the name, and the same with "-TP" shows the
        // name and a TP badge. The tooltip has the full reference in both cases.
        const isPlain = text === 'MAN';
        return (
          <span title={orderRef} className="flex items-center gap-1.5">
            {strategy && <bdi className="max-w-24 truncate @2xl:max-w-32">{strategy}</bdi>}
            {!(isPlain && strategy) && (
              <Badge tone={tone}>{isPlain ? t('dailyTrades.manual') : text}</Badge>
            )}
          </span>
        );
      },
    },
    {
      key: 'commission',
      title: t('dailyTrades.column.commission'),
      figures: true,
      // groupExecutions counts a missing commission as 0, so 0 may mean unreported and is shown as
      // a dash.
      cell: ({ commission, instrument }) =>
        commission > 0 ? formatMoney(commission, false, 2, instrument?.currency) : absentFigure,
    },
    {
      key: 'result',
      title: t('dailyTrades.column.realizedPnl'),
      figures: true,
      // An opening order realizes just its commission, for example -1, which would look like a
      // losing trade; it gets a dash instead.
      cell: ({ isClosing, realizedPnL, instrument }) =>
        isClosing ? (
          <span className={resultColour(realizedPnL)}>
            {formatMoney(realizedPnL, true, 2, instrument?.currency)}
          </span>
        ) : (
          <span className="text-muted">{absentFigure}</span>
        ),
    },
  ];
}

interface DailyTradesPanelProps {
  /** Null until loaded. */
  externalData: DailyTradesView | null;
  /**
   * Also disables the refresh button, so that no second request starts from it meanwhile.
   */
  externalLoading?: boolean;
  /**
   * Shown between the totals and the table, which both stay in place.
   */
  externalError: string | null;
  /** Returns the name of the rule strategy that sent an order, or undefined. */
  findStrategyName?: (orderRef: string) => string | undefined;
  onRefresh: () => void;
}

/** The day's executions, one row per order, with the day's totals. */
export function DailyTradesPanel({
  externalData,
  externalLoading = false,
  externalError,
  findStrategyName,
  onRefresh,
}: DailyTradesPanelProps) {
  const { t } = useI18n();
  const columns = useColumns(findStrategyName);
  const executions = externalData?.executions;
  // The empty list is created inside the callback; as a dependency, a new array on each render
  // would defeat the memo.
  const groups = useMemo(() => groupExecutions(executions ?? []), [executions]);
  // Covers the orders in dollars only, while the table lists all of them.
  const totals = sumUpDay(groups);
  // The first count includes orders in other currencies, the second doesn't, and the last note
  // explains the difference when there is such an order. The second is left out if the broker
  // reports no P&L. Entries that are false are filtered out before joining.
  const notes = [
    t('dailyTrades.orders', { count: groups.length }),
    totals.closingCount !== null && t('dailyTrades.closed', { count: totals.closingCount }),
    !groups.every(isInDollars) && t('dailyTrades.dollarTotals'),
  ];

  // Only the first load replaces the panel with a spinner; once there is data, a reload keeps it
  // on screen.
  if (externalLoading && !externalData) {
    return (
      <Panel title={t('dailyTrades.title')}>
        <div className="grid h-24 place-items-center text-xl">
          <Spinner />
        </div>
      </Panel>
    );
  }
  // Also reached without data when nothing is loading, for example after a failed first load: the
  // totals are then those of an empty day, above an empty table.
  return (
    <Panel
      flush
      title={t('dailyTrades.title')}
      note={notes.filter(Boolean).join(' · ')}
      actions={
        <IconButton
          size="small"
          label={t('dailyTrades.refreshAria')}
          disabled={externalLoading}
          onClick={onRefresh}
        >
          <RefreshCw size={13} className={externalLoading ? 'animate-spin' : undefined} />
        </IconButton>
      }
    >
      <dl className="grid grid-cols-4 divide-x divide-line border-b border-line">
        <Total
          title={t('dailyTrades.winRate')}
          className={(totals.winRate ?? 0) >= 50 ? 'text-gain' : 'text-soft'}
        >
          {formatPercent(totals.winRate)}
        </Total>
        <Total title={t('dailyTrades.commission')} className="text-warn">
          {formatMoney(totals.commission)}
        </Total>
        <Total title={t('dailyTrades.realizedPnl')} className={resultColour(totals.realizedPnL)}>
          {formatMoney(totals.realizedPnL, true)}
        </Total>
        <Total title={t('dailyTrades.netPnl')} className={resultColour(totals.netPnL)}>
          {formatMoney(totals.netPnL, true)}
        </Total>
      </dl>
      {externalError && (
        <Notice className="mx-4 my-3">
          <BidiText>{externalError}</BidiText>
        </Notice>
      )}
      <Table
        label={t('dailyTrades.title')}
        className="@container max-h-[500px] [&_:is(th,td)]:not-first:not-last:px-1.5 [&_th]:whitespace-normal"
        columns={columns}
        rows={groups}
        rowKey={({ rowKey }) => rowKey}
        empty={
          <p className="sticky start-0 w-[100cqw] px-4 py-8 text-center text-muted">
            {t('dailyTrades.noExecutions')}
          </p>
        }
      />
    </Panel>
  );
}
