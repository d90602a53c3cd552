import { Wordmark } from '../../foundation/brand/logo';
import { titleBarPadding } from '../../foundation/layout/title-bar';
import { classNames } from '../../foundation/ui';
import { LanguageSwitcher } from './language-switcher';
import { OnboardingStepProgress } from './step-progress';

export function OnboardingHeader() {
  return (
    <header
      className={classNames(
        'window-bar relative shrink-0 border-b border-line bg-black',
        titleBarPadding(),
      )}
    >
      <div className="grid h-20 grid-cols-[1fr_auto_1fr] items-center gap-5 px-7">
        <div className="flex w-max items-center gap-3">
          <img src="/nimbrel-mark.png" alt="" width={44} height={44} draggable={false} />
          <Wordmark className="text-2xl max-[900px]:hidden" />
        </div>
        <OnboardingStepProgress />
        <div className="justify-self-end">
          <LanguageSwitcher labelClassName="max-[1360px]:hidden" />
        </div>
      </div>
    </header>
  );
}
