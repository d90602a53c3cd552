import type {
  PortfolioCashDraft,
  PortfolioImportDraft,
  PortfolioRemoveDraft,
} from '../../../../shared/copilot-messages';
import { isFigure, type Figure } from '../../../foundation/format';
import { useI18n } from '../../../foundation/i18n';
import { useCopilot, useIsPending } from '../state/copilot';
import {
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
import { Chips, LabelledBox } from './card';
import { DraftCard } from './draft-card';

const formatShareQuantity = (value: Figure) =>
  isFigure(value) ? value.toLocaleString('en-US', { maximumFractionDigits: 4 }) : '-';

export function PortfolioImportDraftCard({ draft }: { draft: PortfolioImportDraft }) {
  const { t } = useI18n();
  const copilot = useCopilot();
  const { positions, cashBalance } = draft;
  return (
    <DraftCard
      draft={draft}
      kind="import"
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
      confirmLabel={t('copilot.import.confirm')}
      busyLabel={t('copilot.import.importing')}
      onConfirm={() => confirmPortfolioImport(copilot, draft)}
      cancelledText={t('copilot.import.cancelled')}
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
              <td className="text-start font-medium">{symbol || '-'}</td>
              <td>
                {formatShareQuantity(quantity)}
                <Replaced symbol={symbol} draft={draft} />
              </td>
              <td>{formatUsdAmount(priceOrNull(averageCost))}</td>
            </tr>
          ))}
        </tbody>
      </table>
    </DraftCard>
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
    <DraftCard
      draft={draft}
      kind="import"
      title={t('copilot.import.removePreviewTitle')}
      subtitle={t('copilot.import.removeSimulationOnly')}
      problems={validatePortfolioRemoveDraft(draft, t)}
      warnings={draft.warnings}
      readyTone="warn"
      confirmLabel={t('copilot.import.confirmRemove')}
      busyLabel={t('copilot.import.removing')}
      onConfirm={() => confirmPortfolioRemoval(copilot, draft)}
      cancelledText={t('copilot.import.cancelled')}
    >
      <div>
        <Chips texts={draft.symbols} />
      </div>
    </DraftCard>
  );
}

export function PortfolioCashDraftCard({ draft }: { draft: PortfolioCashDraft }) {
  const { t } = useI18n();
  const copilot = useCopilot();
  return (
    <DraftCard
      draft={draft}
      kind="import"
      title={t('copilot.import.cashPreviewTitle')}
      subtitle={t('copilot.import.cashSimulationOnly')}
      problems={validatePortfolioCashDraft(draft, t)}
      warnings={draft.warnings}
      readyTone="info"
      confirmLabel={t('copilot.import.confirmCash')}
      busyLabel={t('copilot.import.cashUpdating')}
      onConfirm={() => confirmPortfolioCash(copilot, draft)}
      cancelledText={t('copilot.import.cancelled')}
    >
      <LabelledBox label={t('copilot.import.cashLabel')}>
        <p className="figure text-xl font-semibold">{formatUsdAmount(draft.cashBalance)}</p>
      </LabelledBox>
    </DraftCard>
  );
}
