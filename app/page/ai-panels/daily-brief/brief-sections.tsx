import { ArrowDown, ArrowUp, MessageCircle } from 'lucide-react';
import type { ReactNode } from 'react';
import { formatMoney, isFigure, roundHalfAwayFromZero, type Figure } from '../../foundation/format';
import { BidiText, useI18n } from '../../foundation/i18n';
import { FigureTile, changeColor } from '../../foundation/ui';
import type { Briefing } from './read-briefing';

export type PortfolioFigures = Record<'dailyPnL' | 'unrealizedPnL' | 'netLiquidation', Figure> & {
  baseCurrency: string | null;
};

const Section = ({ title, children }: { title: string; children: ReactNode }) => (
  <section className="space-y-1.5">
    <h3 className="text-xs font-medium tracking-wide text-muted uppercase">{title}</h3>
    {children}
  </section>
);

const Chip = ({ children }: { children: string }) => (
  <bdi className="rounded-xs bg-white/7 px-1.5 py-0.5 text-xs font-normal text-soft">
    {children}
  </bdi>
);

interface PnlStatProps {
  label: string;
  value: Figure;
  currency: string | null;
}

function PnlStat({ label, value, currency }: PnlStatProps) {
  if (!isFigure(value)) return null;
  const isZero = roundHalfAwayFromZero(value) === 0;
  return (
    <FigureTile
      label={label}
      value={formatMoney(value, true, 2, currency)}
      color={isZero ? undefined : changeColor(value)}
    />
  );
}

function PortfolioStats({
  dailyPnL,
  unrealizedPnL,
  netLiquidation,
  baseCurrency: currency,
}: PortfolioFigures) {
  const { t } = useI18n();
  return (
    <div className="flex flex-wrap gap-2">
      <PnlStat label={t('briefing.stats.dailyPnl')} value={dailyPnL} currency={currency} />
      <PnlStat
        label={t('briefing.stats.unrealizedPnl')}
        value={unrealizedPnL}
        currency={currency}
      />
      {isFigure(netLiquidation) && (
        <FigureTile
          label={t('briefing.stats.netLiquidation')}
          value={formatMoney(netLiquidation, false, 0, currency)}
        />
      )}
    </div>
  );
}

interface BriefSectionsProps {
  brief: Briefing;
  /** Translates into the brief's own language. */
  dir: 'ltr' | 'rtl';
  portfolioSnapshot: PortfolioFigures | null;
  onAskCopilot: (question: string) => void;
}

export function BriefSections({ brief, dir, portfolioSnapshot, onAskCopilot }: BriefSectionsProps) {
  const { t } = useI18n();
  const { summary, news, narrative, biggestMover: mover, watchToday, followUps } = brief;
  return (
    <BidiText dir={dir} className="space-y-4">
      {summary && <p>{summary}</p>}
      {news.length > 0 && (
        <Section title={t('briefing.section.news')}>
          {news.map(({ headline, tickers, whyItMatters }, index) => (
            <div key={index}>
              <p className="font-medium">
                <span className="me-2">{headline}</span>
                <Chip>{tickers.join(' · ') || t('briefing.marketWide')}</Chip>
              </p>
              <p className="text-soft">{whyItMatters}</p>
            </div>
          ))}
        </Section>
      )}
      <Section title={t('briefing.section.portfolio')}>
        {portfolioSnapshot && <PortfolioStats {...portfolioSnapshot} />}
        <p className="text-soft">{narrative}</p>
        {mover && (
          <p className="flex gap-1.5 text-soft">
            {mover.isDown ? (
              <ArrowDown size={14} className="mt-0.75 shrink-0 text-loss" />
            ) : (
              <ArrowUp size={14} className="mt-0.75 shrink-0 text-gain" />
            )}
            <span>
              <bdi className="font-semibold text-ink">{mover.symbol}</bdi>
              {mover.reason && ` — ${mover.reason}`}
            </span>
          </p>
        )}
      </Section>
      {watchToday.length > 0 && (
        <Section title={t('briefing.section.watchToday')}>
          {watchToday.map(({ time, label }, index) => (
            <p key={index} className="text-soft">
              {time && <Chip>{time}</Chip>} {label}
            </p>
          ))}
        </Section>
      )}
      {brief.biggerPicture && (
        <Section title={t('briefing.section.biggerPicture')}>
          <p className="text-soft">{brief.biggerPicture}</p>
        </Section>
      )}
      {followUps.length > 0 && (
        <div className="flex flex-wrap gap-1.5">
          {followUps.map((question, index) => (
            <button
              key={index}
              type="button"
              onClick={() => onAskCopilot(question)}
              className="flex items-center gap-1.5 rounded-sm border border-line-strong bg-raised px-2.5 py-1 text-start text-sm text-soft transition-colors hover:bg-track hover:text-ink"
            >
              <MessageCircle size={13} className="shrink-0 text-violet" />
              {question}
            </button>
          ))}
        </div>
      )}
    </BidiText>
  );
}
