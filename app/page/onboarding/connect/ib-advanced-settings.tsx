import { ChevronDown, Copy } from 'lucide-react';
import { useState } from 'react';
import { useI18n } from '../../foundation/i18n';
import { updateOnboardingState, useOnboardingState } from '../../foundation/onboarding';
import { Badge, Button, copyText, IconButton, TextField } from '../../foundation/ui';
import { cancelConnectionTest } from './connection-tests';

/** Aborts a running test, whose result would apply to the previous host. */
function editHost(host: string): void {
  cancelConnectionTest();
  updateOnboardingState(({ ib }) => ({ ib: { ...ib, host, connection: { status: 'idle' } } }));
}

export function IbAdvancedSettings() {
  const { t, textDir } = useI18n();
  const { host, port } = useOnboardingState().ib;
  const [isOpen, setIsOpen] = useState(false);
  return (
    <div className="flex min-h-8 flex-wrap items-center gap-3">
      <Button
        tone="quiet"
        size="small"
        aria-expanded={isOpen}
        icon={<ChevronDown size={14} className={isOpen ? 'rotate-180' : undefined} />}
        onClick={() => setIsOpen(!isOpen)}
      >
        {t('onboarding.connect.ib.advancedToggle')}
      </Button>
      {isOpen && (
        <div className="relative">
          <TextField
            label={t('onboarding.connect.ib.hostLabel')}
            value={host}
            onChange={editHost}
            spellCheck={false}
            className="flex-row! items-center gap-3! whitespace-nowrap"
            style={{
              direction: 'ltr',
              width: '14rem',
              paddingInline: textDir === 'rtl' ? '2.25rem 0.625rem' : '0.625rem 2.25rem',
            }}
          />
          <IconButton
            size="small"
            label={t('onboarding.connect.copyHost')}
            onClick={(event) => void copyText(host, event.currentTarget)}
            className="absolute end-1 top-1"
          >
            <Copy size={13} />
          </IconButton>
        </div>
      )}
      {isOpen && port !== 0 && (
        <Badge>
          {t('onboarding.connect.ib.portLabel')} <span className="figure">{port}</span>
        </Badge>
      )}
    </div>
  );
}
