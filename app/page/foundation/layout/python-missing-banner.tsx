import { TriangleAlert } from 'lucide-react';
import { BidiText, useI18n } from '../i18n';

/** Explains why nearly every screen fails. Gone half a minute after Python has been installed. */
export function PythonMissingBanner() {
  const { t } = useI18n();
  return (
    <div
      role="alert"
      className="flex shrink-0 items-center justify-center gap-2.5 border-b border-line bg-loss/10 px-4 py-2"
    >
      <TriangleAlert size={14} aria-hidden className="shrink-0 text-loss" />
      <BidiText as="span">
        {`${t('layout.pythonMissing.title')}. ${t('layout.pythonMissing.advice')}`}
      </BidiText>
    </div>
  );
}
