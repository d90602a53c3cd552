import { useI18n } from '../../foundation/i18n';
import { useStore } from '../../foundation/store';
import { Dialog } from '../../foundation/ui';
import { useDesk } from '../desk/desk';
import { closeStockAnalysis } from './stock-analysis';

/** Holds the place of the AI analysis of the selected symbol. */
export function StockAnalysisDialog() {
  const { t } = useI18n();
  const desk = useDesk();
  const isOpen = useStore(desk.panels, (state) => state.isAnalysisOpen);
  if (!isOpen) return null;
  return (
    <Dialog
      title={t('stockAnalysis.dialog.aria')}
      closeLabel={t('stockAnalysis.close')}
      onClose={() => closeStockAnalysis(desk)}
      width="small"
    >
      <p className="lang-text text-soft">{t('watchlist.comingPanel')}</p>
    </Dialog>
  );
}
