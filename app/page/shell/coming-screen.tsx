import { EmptyState } from '../foundation/ui';
import { DayLine } from './day-line';
import { useLanguage } from './language';
import { screenLinks, type ScreenId } from './screens';

/** Holds the place of a screen that is still to come. */
export function ComingScreen({ id }: { id: ScreenId }) {
  const { language, texts } = useLanguage();
  return (
    <div className="mx-auto flex min-h-full max-w-3xl flex-col justify-center gap-16 px-8 py-12">
      <DayLine language={language} texts={texts} />
      <EmptyState icon={screenLinks.find((link) => link.id === id)?.icon} title={texts.screens[id]}>
        {texts.coming}
      </EmptyState>
    </div>
  );
}
