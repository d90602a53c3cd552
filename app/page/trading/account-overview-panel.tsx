/*
 * Shows four tiles: net value and daily P&L at live prices, buying power and cash as the snapshot
 * states them. The last snapshot received is kept in state, and everything is computed from that
 * copy. The placeholder tiles and the error therefore appear only before the first snapshot. With
 * neither snapshot, loading nor error, the tiles show zeros and a dash for the daily P&L.
 */
import { Banknote, Scale, TrendingDown, TrendingUp, Wallet, type LucideIcon } from 'lucide-react';
import { useState } from 'react';
import type { AccountView } from '../foundation/api';
import {
  absentFigure,
  currencySign,
  formatMoney,
  roundHalfAwayFromZero,
} from '../foundation/format';
import { BidiText, useI18n } from '../foundation/i18n';
import { changeColor, classNames, Notice } from '../foundation/ui';
import { computeAccountFigures } from './account-figures';

/**
 * Fixed to two decimals, so that 97,500 gives 97.50K and 1,500,000 gives 1.50M.
 */
const compactFormat = new Intl.NumberFormat('en-US', {
  notation: 'compact',
  minimumFractionDigits: 2,
  maximumFractionDigits: 2,
});

/** $125.00K or -$2.50K. */
function formatCompactBalance(amount: number, currency: string | null): string {
  // Taken from the rounded amount, so that a tiny loss that rounds to zero gets no minus. The sign
  // has to precede the currency, which is why the number itself is formatted without it.
  const sign = roundHalfAwayFromZero(amount) < 0 ? '-' : '';
  return sign + currencySign(currency) + compactFormat.format(Math.abs(amount));
}

interface AccountStatTileProps {
  label: string;
  /** Null when unknown. */
  amount: number | null;
  currency: string | null;
  /** Shown before the amount, which is abbreviated; the tooltip has the cents. */
  sign?: string;
  /**
   * A second line under the amount, such as the percentage.
   */
  note?: string;
  icon: LucideIcon;
  /** Classes of the icon and its tinted background. */
  iconClass: string;
  /**
   * Colours the amount and the note alike.
   */
  valueClass?: string;
}

/**
 * The minus comes from formatCompactBalance, so callers pass a sign only for a plus. An amount of
 * null shows the placeholder and drops the sign.
 */
function AccountStatTile({
  label,
  amount,
  currency,
  sign = '',
  note,
  icon: Icon,
  iconClass,
  valueClass,
}: AccountStatTileProps) {
  return (
    <div className="relative min-w-0 bg-card py-1.5 ps-10.5 pe-1">
      <dt>
        <span
          aria-hidden
          className={classNames(
            'absolute start-2.5 grid size-6 place-items-center rounded-sm bg-[color-mix(in_srgb,currentColor_12%,transparent)]',
            iconClass,
          )}
        >
          <Icon size={13} />
        </span>
        <BidiText className="truncate text-xs text-muted uppercase">{label}</BidiText>
      </dt>
      <dd className={classNames('figure truncate', valueClass)}>
        <span
          className="block truncate text-lg font-semibold"
          title={formatMoney(amount, false, 2, currency)}
        >
          {amount === null ? absentFigure : sign + formatCompactBalance(amount, currency)}
        </span>
        {note && <span className="block text-xs">{note}</span>}
      </dd>
    </div>
  );
}

interface AccountOverviewPanelProps {
  externalSnapshot: AccountView | null;
  /** Computed like the position cards, so that both show the same P&L. */
  marketPricesBySymbol: Readonly<Record<string, number>>;
  externalSnapshotLoading?: boolean;
  externalSnapshotError?: string | null;
}

/** The account's net value, daily P&L and buying power. */
export function AccountOverviewPanel({
  externalSnapshot,
  marketPricesBySymbol,
  externalSnapshotLoading = false,
  externalSnapshotError = null,
}: AccountOverviewPanelProps) {
  const { t } = useI18n();
  // Keeps the last known figures while the broker is disconnected.
  const [account, setAccount] = useState(externalSnapshot);
  // Setting state while rendering makes React render again at once, before the old figures reach
  // the screen. The comparison ends the loop, and a null snapshot leaves the state alone.
  if (externalSnapshot && externalSnapshot !== account) setAccount(externalSnapshot);

  const frame = 'grid grid-cols-2 gap-px overflow-clip rounded-md border border-line bg-line';
  // Checked before the error, so a new attempt to load shows the placeholders even if an error is
  // still set.
  if (!account && externalSnapshotLoading) {
    return (
      <div aria-busy className={frame}>
        {[0, 1, 2, 3].map((tile) => (
          <div key={tile} className="bg-card px-3 py-2.5">
            <div className="h-9.5 animate-pulse rounded-sm bg-raised" />
          </div>
        ))}
      </div>
    );
  }
  if (!account && externalSnapshotError) {
    return (
      <Notice>
        <BidiText>{t('portfolio.account.loadError')}</BidiText>
        {/* English, from the server or the broker. */}
        <p>{externalSnapshotError}</p>
      </Notice>
    );
  }

  const currency = account?.baseCurrency ?? null;
  const figures = account && computeAccountFigures(account, marketPricesBySymbol);
  // An unknown net value is shown as 0, whereas an unknown daily P&L stays null and becomes a
  // dash.
  const netLiquidation = figures?.netLiquidation ?? 0;
  const dailyPnL = figures?.dailyPnL ?? null;
  const change = dailyPnL ?? 0;
  // The value before today's change, which the percentage refers to: 97,500 after a loss of 2,500
  // gives 100,000 and thus -2.50%. A start of 0 would divide by zero, so it counts as 0%.
  const atStart = netLiquidation - change;
  const percent = roundHalfAwayFromZero(atStart === 0 ? 0 : (change / atStart) * 100);
  // Icon, colour and plus sign all go by the rounded change, so that they agree with each other.
  const isLoss = roundHalfAwayFromZero(change) < 0;
  const resultClass = changeColor(roundHalfAwayFromZero(change));
  return (
    <dl className={frame}>
      <AccountStatTile
        label={t('portfolio.account.netLiquidation')}
        amount={netLiquidation}
        currency={currency}
        icon={Banknote}
        iconClass="text-gain"
      />
      <AccountStatTile
        label={t('portfolio.account.dailyPnl')}
        amount={dailyPnL}
        sign={roundHalfAwayFromZero(change) > 0 ? '+' : ''}
        note={dailyPnL === null ? undefined : `${percent > 0 ? '+' : ''}${percent.toFixed(2)}%`}
        currency={currency}
        icon={isLoss ? TrendingDown : TrendingUp}
        iconClass={resultClass}
        valueClass={resultClass}
      />
      <AccountStatTile
        label={t('portfolio.account.buyingPower')}
        amount={account?.buyingPower ?? 0}
        currency={currency}
        icon={Scale}
        iconClass="text-info"
      />
      <AccountStatTile
        label={t('portfolio.account.cashBalance')}
        amount={account?.cashBalance ?? 0}
        currency={currency}
        icon={Wallet}
        iconClass="text-warn"
      />
    </dl>
  );
}
