import { ArrowLeft, Pencil, Sparkles, Trash2, Volume2, VolumeX } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import type { PythonStrategyMeta } from '../../../shared/python-strategies';
import { detectTextDirection, translateStarter, useI18n } from '../../foundation/i18n';
import { Button, IconButton } from '../../foundation/ui';
import { getSharedAudioContext, isSignalSoundEnabled, setSignalSoundEnabled } from '../../trading';
import { ErrorBox } from '../common/error-box';
import { StatusBadge } from '../common/status-badge';
import type { StrategyActions } from './use-strategy-actions';

function SoundToggle({ strategyId }: { strategyId: string }) {
  const { t } = useI18n();
  const [isOn, setIsOn] = useState(() => isSignalSoundEnabled(strategyId));

  function toggle(): void {
    setSignalSoundEnabled(strategyId, !isOn);
    setIsOn(!isOn);
    // Browsers allow audio only after a click, so it is unlocked before the first signal.
    const context = isOn ? null : getSharedAudioContext();
    if (context?.state === 'suspended') context.resume().catch(() => {});
  }

  return (
    <IconButton
      tone="plain"
      label={t(isOn ? 'strategyLab.soundOnTitle' : 'strategyLab.soundOffTitle')}
      aria-pressed={isOn}
      onClick={toggle}
    >
      {isOn ? <Volume2 size={15} /> : <VolumeX size={15} />}
    </IconButton>
  );
}

interface DetailHeaderProps {
  strategy: PythonStrategyMeta;
  actions: StrategyActions;
  onBack: () => void;
  onEditWithCopilot?: (prompt: string) => void;
}

export function DetailHeader({ strategy, actions, onBack, onEditWithCopilot }: DetailHeaderProps) {
  const { t } = useI18n();
  const { id, name, symbol, hasExposure } = strategy;
  const title = translateStarter(t, name);
  const [isConfirming, setIsConfirming] = useState(false);

  // The error shows here, far from the "Activate" button, so it is scrolled into view.
  const header = useRef<HTMLElement>(null);
  useEffect(() => {
    if (actions.error) header.current?.scrollIntoView({ block: 'nearest' });
  }, [actions.error]);

  return (
    <header ref={header} className="flex scroll-mt-5 flex-col gap-3">
      <div className="flex flex-wrap items-center gap-2">
        <Button
          tone="quiet"
          className="-ms-3 me-auto"
          icon={<ArrowLeft size={14} className="rtl:rotate-180" />}
          onClick={onBack}
        >
          {t('strategyLab.detail.back')}
        </Button>
        {onEditWithCopilot && (
          <>
            <Button
              icon={<Sparkles size={14} className="text-violet" />}
              onClick={() => onEditWithCopilot(t('strategyLab.detail.tunePrompt', { name }))}
            >
              {t('strategyLab.detail.tuneParams')}
            </Button>
            <Button
              icon={<Pencil size={14} />}
              onClick={() => onEditWithCopilot(t('strategyLab.detail.editPrompt', { name }))}
            >
              {t('strategyLab.detail.editWithAi')}
            </Button>
          </>
        )}
        <SoundToggle strategyId={id} />
        <IconButton
          tone="plain"
          label={t('strategyLab.delete')}
          disabled={actions.isBusy}
          onClick={() => setIsConfirming(true)}
        >
          <Trash2 size={15} />
        </IconButton>
      </div>
      <div className="flex items-center gap-3">
        <h3 dir={detectTextDirection(title)} className="truncate text-xl font-semibold">
          {title}
        </h3>
        <StatusBadge strategy={strategy} />
      </div>
      <ErrorBox text={actions.error} />
      {isConfirming && (
        <div className="flex items-center gap-2 rounded-sm bg-loss/10 px-3 py-2">
          <p className="me-auto text-loss">
            {t('strategyLab.confirmDelete')}
            {hasExposure && ` ${t('strategyLab.deleteLeavesOpen', { symbol: symbol ?? '' })}`}
          </p>
          <Button tone="danger" disabled={actions.isBusy} onClick={() => void actions.remove()}>
            {t('strategyLab.delete')}
          </Button>
          <Button onClick={() => setIsConfirming(false)}>{t('strategyLab.cancel')}</Button>
        </div>
      )}
    </header>
  );
}
