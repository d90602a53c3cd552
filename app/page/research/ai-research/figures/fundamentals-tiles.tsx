import type {
  ResearchFundamentals,
  ResearchMarketSnapshot,
  ResearchQuarter,
} from '../../../../shared/research-snapshots';
import {
  absentFigure,
  formatPercent,
  formatSignedPercent,
  isFigure,
  type Figure,
} from '../../../foundation/format';
import {
  formatDollars,
  formatFixedNumber,
  formatLargeNumber,
  withDollar,
} from '../parts/formatters';
import { isPositive, MetricTile } from '../parts/metric-tile';
import { Section } from '../parts/tab-panel';
import type { FundamentalsAugmentation, ResearchQuote } from '../types';

const SECTION_GRID = 'grid grid-cols-3 gap-2 lg:grid-cols-6';

const formatAmount = (value: Figure) => withDollar(formatLargeNumber(value));

const percentLine = (percent: Figure, suffix = '') =>
  isFigure(percent) && formatSignedPercent(percent, 1) + suffix;

export const sourceLabelOf = ({ source }: FundamentalsAugmentation): string =>
  source === 'yfinance' ? 'Yahoo' : 'IB';

interface MarketTilesProps {
  market: ResearchMarketSnapshot;
  /** Its price and change are the header's; without one the daily bars' are shown. */
  quote: ResearchQuote | null;
  ibAug: FundamentalsAugmentation | null;
  sharesOutstanding: Figure;
}

export function MarketTiles({ market, quote, ibAug, sharesOutstanding }: MarketTilesProps) {
  const { low52Week: low, high52Week: high } = market;
  const { lastPrice, changePercent } = quote ?? market;
  // Without the valuation data a recent split may be unknown, and the share count an old one.
  const pricedShares =
    ibAug && isFigure(lastPrice) && isFigure(sharesOutstanding)
      ? lastPrice * sharesOutstanding
      : null;
  return (
    <>
      <MetricTile
        label="Market Cap"
        value={formatAmount(ibAug?.marketCap ?? market.marketCap ?? pricedShares)}
      />
      <MetricTile
        label="52W Range"
        value={
          isFigure(low) && isFigure(high)
            ? `${formatDollars(low)} — ${formatDollars(high)}`
            : absentFigure
        }
        sub={percentLine(market.distanceFromHighPct, ' from 52W high')}
      />
      <MetricTile label="Avg Volume" value={formatLargeNumber(market.avgVolume)} />
      <MetricTile
        label="Price"
        value={formatDollars(lastPrice)}
        sub={percentLine(changePercent)}
        positive={isPositive(changePercent)}
      />
    </>
  );
}

export function ValuationTiles({ ibAug }: { ibAug: FundamentalsAugmentation }) {
  const source = sourceLabelOf(ibAug);
  const { analystTargetLow: low, analystTargetHigh: high } = ibAug;
  return (
    <>
      <MetricTile label="Forward P/E" value={formatFixedNumber(ibAug.forwardPe)} sub={source} />
      <MetricTile label="Trailing P/E" value={formatFixedNumber(ibAug.trailingPe)} sub={source} />
      <MetricTile label="P/B" value={formatFixedNumber(ibAug.priceToBook)} sub={source} />
      <MetricTile label="Beta" value={formatFixedNumber(ibAug.beta)} sub={source} />
      <MetricTile
        label="Analyst Target"
        value={formatDollars(ibAug.analystTargetMean)}
        sub={
          isFigure(low) && isFigure(high) && `${formatFixedNumber(low)}–${formatFixedNumber(high)}`
        }
      />
      <MetricTile label="Dividend" value={formatPercent(ibAug.dividendYieldPct, 2)} sub={source} />
    </>
  );
}

function GrowthTile(props: { label: string; amount: Figure; changePct: Figure }) {
  return (
    <MetricTile
      label={props.label}
      value={formatAmount(props.amount)}
      sub={percentLine(props.changePct, ' YoY')}
      positive={isPositive(props.changePct)}
    />
  );
}

export function QuarterTiles({ quarter }: { quarter: ResearchQuarter }) {
  return (
    <Section caption={`Latest Quarter (${quarter.periodEnd})`}>
      <div className={SECTION_GRID}>
        <GrowthTile
          label="Revenue"
          amount={quarter.revenue.latest?.value}
          changePct={quarter.revenueChangePct}
        />
        <GrowthTile
          label="Net Income"
          amount={quarter.netIncome.latest?.value}
          changePct={quarter.netIncomeChangePct}
        />
        <MetricTile label="Diluted EPS" value={formatDollars(quarter.epsDiluted.latest?.value)} />
        <MetricTile label="Gross Margin" value={formatSignedPercent(quarter.grossMarginPct, 1)} />
        <MetricTile
          label="Operating Margin"
          value={formatSignedPercent(quarter.operatingMarginPct, 1)}
        />
        <MetricTile label="Net Margin" value={formatSignedPercent(quarter.netMarginPct, 1)} />
      </div>
    </Section>
  );
}

export function BalanceSheetTiles({ sheet }: { sheet: ResearchFundamentals['balanceSheet'] }) {
  return (
    <Section caption={`Balance Sheet (${sheet.periodEnd})`}>
      <div className={SECTION_GRID}>
        <MetricTile label="Cash" value={formatAmount(sheet.cash.latest?.value)} />
        <MetricTile label="Total Debt" value={formatAmount(sheet.totalDebt)} />
        <MetricTile
          label="Net Cash"
          value={formatAmount(sheet.netCash)}
          positive={isPositive(sheet.netCash)}
        />
        <MetricTile label="Equity" value={formatAmount(sheet.equity.latest?.value)} />
        <MetricTile label="Assets" value={formatAmount(sheet.assets.latest?.value)} />
        <MetricTile
          label="Shares Out."
          value={formatLargeNumber(sheet.sharesOutstanding.latest?.value)}
        />
      </div>
    </Section>
  );
}
