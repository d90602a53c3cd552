import { Fragment } from 'react';
import { useI18n } from '../../foundation/i18n';
import { classNames } from '../../foundation/ui';
import { ForwardArrow } from '../frame/step-parts';
import { PreviewChart } from './preview-chart';
import { onboardingPreviewData } from './preview-data';
import { PreviewStrategyLab } from './preview-strategy-lab';
import { PreviewWatchlist } from './preview-watchlist';

const sideBarColors: Record<number, string> = { 1: 'bg-accent/12 text-accent', 3: 'text-warn' };

function PreviewSideBar() {
  const { t } = useI18n();
  return (
    <nav
      aria-label={t('onboarding.ready.preview.workspacePreviewNavigation')}
      className="flex w-14 shrink-0 flex-col items-center gap-2 border-r border-line bg-bar py-3 max-[760px]:hidden"
    >
      {onboardingPreviewData.sideBarIcons.map((Icon, index) => (
        <span
          key={index}
          className={classNames('rounded-sm p-2', sideBarColors[index] ?? 'text-muted')}
        >
          <Icon size={17} />
        </span>
      ))}
    </nav>
  );
}

function PreviewQuickSteps() {
  const { t, textDir } = useI18n();
  return (
    <div dir={textDir} className="shrink-0 border-t border-line px-5 pt-2.5 pb-3.5">
      <p className="mb-2 text-center text-sm font-medium text-soft">
        {t('onboarding.ready.preview.quickLabel')}
      </p>
      <div className="flex gap-3 max-[760px]:flex-col">
        {onboardingPreviewData.quickSteps.map(({ index, icon: Icon }) => (
          <Fragment key={index}>
            {index > 0 && (
              <span className="self-center text-dim max-[760px]:hidden">
                <ForwardArrow />
              </span>
            )}
            <div className="flex flex-1 items-center gap-3">
              <span className="grid size-10 shrink-0 place-items-center rounded-md bg-accent/10 text-accent">
                <Icon size={19} />
              </span>
              <div>
                <p className="font-medium">
                  {t(`onboarding.ready.preview.quickSteps.${index}.title`)}
                </p>
                <p className="text-xs text-muted">
                  {t(`onboarding.ready.preview.quickSteps.${index}.body`)}
                </p>
              </div>
            </div>
          </Fragment>
        ))}
      </div>
    </div>
  );
}

/** A static, non-interactive preview of the workspace. */
export function WorkspacePreview() {
  return (
    <div
      dir="ltr"
      className={classNames(
        'flex w-full overflow-hidden rounded-lg border border-line-strong bg-card text-start shadow-dialog select-none',
        // In the smallest window the button below must be visible without scrolling.
        'min-[761px]:h-[clamp(390px,100dvh-440px,540px)]',
      )}
    >
      <PreviewSideBar />
      <div className="flex min-w-0 flex-1 flex-col">
        <div className="flex min-h-0 flex-1 max-[760px]:min-h-80">
          <PreviewWatchlist />
          <PreviewChart />
        </div>
        <PreviewQuickSteps />
      </div>
      <PreviewStrategyLab />
    </div>
  );
}
