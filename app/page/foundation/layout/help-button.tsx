import { CircleHelp } from 'lucide-react';
import { useHelpCenter } from '../help';
import { useI18n } from '../i18n';
import { Button } from '../ui';

export function HelpButton() {
  const { t } = useI18n();
  const { open } = useHelpCenter();
  return (
    <Button
      tone="quiet"
      aria-label={t('layout.help')}
      aria-haspopup="dialog"
      title={t('layout.helpHint')}
      icon={<CircleHelp size={18} />}
      onClick={() => open()}
      className="w-8 px-0!"
    />
  );
}
