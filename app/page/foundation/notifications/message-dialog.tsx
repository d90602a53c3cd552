import { useI18n } from '../i18n';
import { Badge, Button, Dialog } from '../ui';
import { formatMessageTime, messageTextDirection, type InAppMessage } from './in-app-messages';
import { severityTones } from './message-row';

interface MessageDialogProps {
  message: InAppMessage;
  onClose: () => void;
  onOpenCta: () => void;
}

/** A blocking message: only its buttons close it. */
export function MessageDialog({ message, onClose, onOpenCta }: MessageDialogProps) {
  const { t } = useI18n();
  const { title, body, severity, cta, expiresAt } = message;
  return (
    <Dialog
      title={t('layout.nimbrelMessage')}
      closeLabel={t('layout.closeMessage')}
      closedBy="none"
      onClose={onClose}
      footer={
        <>
          <Button tone={cta ? 'quiet' : 'plain'} onClick={onClose}>
            {t('layout.closeMessage')}
          </Button>
          {cta && (
            <Button tone="primary" onClick={onOpenCta}>
              {cta.label}
            </Button>
          )}
        </>
      }
    >
      <Badge tone={severityTones[severity]}>{t(`layout.messageSeverity.${severity}`)}</Badge>
      <div dir={messageTextDirection(message)} className="mt-3">
        <h3 className="text-xl font-semibold text-balance">{title}</h3>
        <p className="mt-2 text-lg whitespace-pre-line text-soft">{body}</p>
      </div>
      {expiresAt && (
        <p className="mt-4 text-sm text-muted">
          {t('layout.messageExpires', { time: formatMessageTime(expiresAt) })}
        </p>
      )}
    </Dialog>
  );
}
