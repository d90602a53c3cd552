import type { ReactNode } from 'react';
import type {
  PortfolioCashDraft,
  PortfolioImportDraft,
  PortfolioRemoveDraft,
} from '../../../../shared/copilot-messages';
import { isFigure, type Figure } from '../../../foundation/format';
import { useI18n } from '../../../foundation/i18n';
import { Badge, Button, type Tone } from '../../../foundation/ui';
import { useChat, useCopilot, useIsPending } from '../state/copilot';
import {
  cancelPortfolioDraft,
  confirmPortfolioCash,
  confirmPortfolioImport,
  confirmPortfolioRemoval,
  formatUsdAmount,
  priceOrNull,
  toTicker,
  validatePortfolioCashDraft,
  validatePortfolioImportDraft,
  validatePortfolioRemoveDraft,
} from '../state/portfolio-drafts';
import { Card, Chips, Findings, LabelledBox } from './card';

const formatShareQuantity = (value: Figure) =>
  isFigure(value) ? value.toLocaleString('en-US', { maximumFractionDigits: 4 }) : '-';

interface PortfolioCardProps {
  draft: { warnings: string[] };
  title: string;
  subtitle: ReactNode;
  problems: string[];
  warnings?: string[];
  readyTone: Tone;
  confirmLabel: string;
  busyLabel: string;
  onConfirm: () => Promise<void>;
  children: ReactNode;
}

function PortfolioCard({
  draft,
  problems,
  warnings = draft.warnings,
  ...card
}: PortfolioCardProps) {
  const { t } = useI18n();
  const copilot = useCopilot();
  const isPending = useIsPending(draft);
  const isBusy = useChat((state) => state.confirmingDrafts.includes(draft));
  const isReady = problems.length === 0;
  return (
    <Card
      title={card.title}
      subtitle={card.subtitle}
      badge={
        <Badge tone={isReady ? card.readyTone : 'warn'}>
          {t(isReady ? 'copilot.import.ready' : 'copilot.import.needsReview')}
        </Badge>
      }
      actions={
        isPending && (
          <>
            <Button disabled={isBusy} onClick={() => cancelPortfolioDraft(copilot, draft)}>
              {t('copilot.import.cancel')}
            </Button>
            <Button
              tone="primary"
              disabled={!isReady}
              busy={isBusy}
              onClick={() => void card.onConfirm()}
            >
              {isBusy ? card.busyLabel : card.confirmLabel}
            </Button>
          </>
        )
      }
    >
      {card.children}
      <Findings problems={problems} warnings={warnings} />
    </Card>
  );
}

export function PortfolioImportDraftCard({ draft }: { draft: PortfolioImportDraft }) {
  const { t } = useI18n();
  const copilot = useCopilot();
  const { positions, cashBalance } = draft;
  return (
    <PortfolioCard
      draft={draft}
      title={t('copilot.import.previewTitle')}
      subtitle={
        <>
          {t('copilot.import.cashLabel')}:{' '}
          {isFigure(cashBalance) ? (
            <span className="figure text-ink">{formatUsdAmount(cashBalance)}</span>
          ) : (
            <>
              {t('copilot.import.cashUnchanged')}
              <br />
              {t('copilot.import.cashUnchangedHint')}
            </>
          )}
        </>
      }
      problems={validatePortfolioImportDraft(draft, t)}
      warnings={[draft, ...positions].flatMap(({ warnings }) => warnings)}
      readyTone="gain"
      confirmLabel={t('copilot.import.confirm')}
      busyLabel={t('copilot.import.importing')}
      onConfirm={() => confirmPortfolioImport(copilot, draft)}
    >
      <table className="w-full text-right tabular-nums">
        <thead className="text-xs text-muted">
          <tr className="*:pb-1 *:font-medium">
            <th className="text-start">{t('copilot.import.symbol')}</th>
            <th>{t('copilot.import.quantity')}</th>
            <th>{t('copilot.import.cost')}</th>
          </tr>
        </thead>
        <tbody>
          {positions.map(({ symbol, quantity, averageCost }, index) => (
            <tr key={index} className="border-t border-line *:py-1">
              <td className="font-medium">{symbol || '-'}</td>
              <td>
                {formatShareQuantity(quantity)}
                <Replaced symbol={symbol} draft={draft} />
              </td>
              <td>{formatUsdAmount(priceOrNull(averageCost))}</td>
            </tr>
          ))}
        </tbody>
      </table>
    </PortfolioCard>
  );
}

/** What an import replaces: it sets the quantity and doesn't add to it. */
function Replaced({ symbol, draft }: { symbol: string | null; draft: PortfolioImportDraft }) {
  const { t } = useI18n();
  const held = useCopilot().host.get().findHeldQuantity(toTicker(symbol));
  // Once it is confirmed, this is the new quantity.
  if (!useIsPending(draft) || held === null) return null;
  return (
    <span className="block text-xs text-warn">
      {t('copilot.import.insteadOf', { held: formatShareQuantity(held) })}
    </span>
  );
}

export function PortfolioRemoveDraftCard({ draft }: { draft: PortfolioRemoveDraft }) {
  const { t } = useI18n();
  const copilot = useCopilot();
  return (
    <PortfolioCard
      draft={draft}
      title={t('copilot.import.removePreviewTitle')}
      subtitle={t('copilot.import.removeSimulationOnly')}
      problems={validatePortfolioRemoveDraft(draft, t)}
      readyTone="warn"
      confirmLabel={t('copilot.import.confirmRemove')}
      busyLabel={t('copilot.import.removing')}
      onConfirm={() => confirmPortfolioRemoval(copilot, draft)}
    >
      <div>
        <Chips texts={draft.symbols} />
      </div>
    </PortfolioCard>
  );
}

export function PortfolioCashDraftCard({ draft }: { draft: PortfolioCashDraft }) {
  const { t } = useI18n();
  const copilot = useCopilot();
  return (
    <PortfolioCard
      draft={draft}
      title={t('copilot.import.cashPreviewTitle')}
      subtitle={t('copilot.import.cashSimulationOnly')}
      problems={validatePortfolioCashDraft(draft, t)}
      readyTone="info"
      confirmLabel={t('copilot.import.confirmCash')}
      busyLabel={t('copilot.import.cashUpdating')}
      onConfirm={() => confirmPortfolioCash(copilot, draft)}
    >
      <LabelledBox label={t('copilot.import.cashLabel')}>
        <p className="figure text-xl font-semibold">{formatUsdAmount(draft.cashBalance)}</p>
      </LabelledBox>
    </PortfolioCard>
  );
}
