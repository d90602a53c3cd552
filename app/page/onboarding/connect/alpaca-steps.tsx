import { ClipboardCheck, ExternalLink, KeyRound } from 'lucide-react';
import { useI18n } from '../../foundation/i18n';
import { openBrokerLink } from '../../foundation/onboarding';
import { IconButton } from '../../foundation/ui';

const steps = [
  { index: 0, icon: ExternalLink },
  { index: 1, icon: KeyRound },
  { index: 2, icon: ClipboardCheck },
] as const;

/** Instructions for creating API keys. The first step's icon opens Alpaca's dashboard. */
export function AlpacaSteps() {
  const { t } = useI18n();
  return (
    <ol className="grid gap-3 border-b border-line p-5 sm:grid-cols-3">
      {steps.map(({ index, icon: Icon }) => {
        const title = t(`onboarding.connect.alpaca.steps.${index}.title`);
        return (
          <li key={index} className="flex gap-3">
            {index === 0 ? (
              <IconButton
                label={title}
                tone="plain"
                size="large"
                onClick={() => openBrokerLink('alpacaDashboard')}
              >
                <Icon size={18} className="text-accent" />
              </IconButton>
            ) : (
              <span className="grid size-10 shrink-0 place-items-center rounded-sm bg-white/4 text-soft">
                <Icon size={18} />
              </span>
            )}
            <div className="min-w-0 flex-1">
              <p className="flex items-center gap-1.5 font-medium">
                <span className="text-accent">{index + 1}</span>
                {title}
                {index < 2 && <span className="flex-1 border-t border-dashed border-white/16" />}
              </p>
              <p className="text-sm text-muted">
                {t(`onboarding.connect.alpaca.steps.${index}.body`)}
              </p>
            </div>
          </li>
        );
      })}
    </ol>
  );
}
