/*
 * Fills a screen's place with New York's trading day and a note that the screen isn't there yet.
 * It takes a navigation entry, whose `name` is a translation key and whose icon is renamed `Icon`
 * because JSX reads lowercase tags as HTML elements.
 */
import type { NavigationEntry } from '../foundation/layout';
import { useI18n } from '../foundation/i18n';
import { EmptyState } from '../foundation/ui';
import { DayLine } from './day-line';
import { useShellTexts } from './texts';

/** Holds the place of a screen that is still to come. */
export function ComingScreen({ name, icon: Icon }: NavigationEntry) {
  const { t } = useI18n();
  const texts = useShellTexts();
  return (
    <div className="chart-paper flex min-h-full flex-col">
      <div className="mx-auto flex w-full max-w-3xl flex-1 flex-col justify-center gap-16 px-8 py-12">
        <DayLine />
        <EmptyState icon={<Icon size={16} />} title={t(name)}>
          {texts.coming}
        </EmptyState>
      </div>
    </div>
  );
}
