import { useI18n } from '../foundation/i18n';
import { EmptyState } from '../foundation/ui';
import { DayLine } from './day-line';
import { screenLinks, type ScreenId } from './screens';
import { useShellTexts } from './texts';

/** Holds the place of a screen that is still to come. */
export function ComingScreen({ id }: { id: ScreenId }) {
  const { t } = useI18n();
  const texts = useShellTexts();
  return (
    <div className="mx-auto flex min-h-full max-w-3xl flex-col justify-center gap-16 px-8 py-12">
      <DayLine />
      <EmptyState icon={screenLinks.find((link) => link.id === id)?.icon} title={t(`nav.${id}`)}>
        {texts.coming}
      </EmptyState>
    </div>
  );
}
