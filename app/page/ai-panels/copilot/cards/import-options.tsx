import { ImageUp, Keyboard } from 'lucide-react';
import { use, type ComponentProps, type ReactNode } from 'react';
import { useI18n } from '../../../foundation/i18n';
import { Spinner } from '../../../foundation/ui';
import { useChat, useIsSending } from '../state/copilot';
import { PanelInputsContext } from '../view/panel-inputs';
import { Chips } from './card';

const EXAMPLE_ROWS = ['AAPL 10 @ 180', 'MSFT, 5, 420', 'cash 25000'];

interface OptionProps extends Pick<ComponentProps<'button'>, 'disabled' | 'onClick' | 'children'> {
  kind: 'Screenshot' | 'Chat';
  icon: ReactNode;
}

function Option({ kind, icon, children, ...button }: OptionProps) {
  const { t } = useI18n();
  return (
    <button
      {...button}
      type="button"
      className="flex flex-col items-start gap-2.5 rounded-md border border-line-strong bg-card p-4 text-start transition-colors hover:border-accent/40 disabled:opacity-50"
    >
      <span className="flex items-center gap-2 font-semibold">
        <span className="flex text-accent">{icon}</span>
        {t(`copilot.import.option${kind}Title`)}
      </span>
      <span className="flex-1 text-soft">{t(`copilot.import.option${kind}Body`)}</span>
      {children}
      <span className="text-sm text-muted">{t(`copilot.import.option${kind}Hint`)}</span>
    </button>
  );
}

/** The two ways to import a portfolio. */
export function ImportOptions() {
  const { t } = useI18n();
  const { chooseImage, focusComposer } = use(PanelInputsContext);
  const isSending = useIsSending();
  const isConverting = useChat((state) => state.convertingImage);
  return (
    <div className="grid grid-cols-2 gap-3">
      <Option
        kind="Screenshot"
        icon={isConverting ? <Spinner /> : <ImageUp size={16} />}
        disabled={isSending || isConverting}
        onClick={chooseImage}
      >
        <span className="rounded-xs bg-accent px-2 py-0.5 text-sm font-medium text-on-accent">
          {t('copilot.import.optionScreenshotCta')}
        </span>
      </Option>
      <Option
        kind="Chat"
        icon={<Keyboard size={16} />}
        disabled={isSending}
        onClick={focusComposer}
      >
        <Chips texts={EXAMPLE_ROWS} />
      </Option>
      <p className="col-span-2 text-sm text-muted">
        {t('copilot.import.upsertNote')} {t('copilot.import.simulationOnly')}
      </p>
    </div>
  );
}
