import { TriangleAlert, X } from 'lucide-react';
import { BidiText, useI18n } from '../i18n';
import { IconButton } from '../ui';

interface FaultBannerProps {
  children: string;
  /** Adds a button to close it. */
  onDismiss?: () => void;
}

/** Explains a fault that affects every screen. */
export function FaultBanner({ children, onDismiss }: FaultBannerProps) {
  const { t } = useI18n();
  return (
    <div
      role="alert"
      className="flex shrink-0 items-center justify-center gap-2.5 border-b border-line bg-loss/10 px-4 py-2"
    >
      <TriangleAlert size={14} aria-hidden className="shrink-0 text-loss" />
      <BidiText as="span">{children}</BidiText>
      {onDismiss && (
        <IconButton size="small" label={t('common.dismiss')} onClick={onDismiss}>
          <X size={14} />
        </IconButton>
      )}
    </div>
  );
}
