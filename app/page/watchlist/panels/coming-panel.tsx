import { useI18n } from '../../foundation/i18n';

/** Holds the place of a panel that is still to come. */
export function ComingPanel({ title }: { title: string }) {
  const { t } = useI18n();
  return (
    <section className="flex h-9 items-center gap-3 rounded-md border border-dashed border-line px-4 text-sm text-muted">
      <h2 className="lang-text font-medium text-soft">{title}</h2>
      <p className="ml-auto lang-text truncate">{t('watchlist.comingPanel')}</p>
    </section>
  );
}
