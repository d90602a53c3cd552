import { useI18n } from '../../foundation/i18n';
import { Panel } from '../../foundation/ui';

/** Holds the place of a panel that is still to come. */
export function ComingPanel({ title }: { title: string }) {
  const { t } = useI18n();
  return (
    <Panel title={title}>
      <p className="lang-text text-sm text-muted">{t('watchlist.comingPanel')}</p>
    </Panel>
  );
}
