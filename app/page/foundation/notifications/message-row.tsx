import { useI18n } from '../i18n';
import { Badge, Button, classNames, toneText, type Tone } from '../ui';
import { formatMessageTime, messageTextDirection, type InAppMessage } from './in-app-messages';

export const severityTones = {
  info: 'info',
  warning: 'caution',
  critical: 'loss',
} as const satisfies Record<InAppMessage['severity'], Tone>;

interface MessageRowProps {
  message: InAppMessage;
  onClose: () => void;
  onOpenCta: () => void;
}

export function MessageRow({ message, onClose, onOpenCta }: MessageRowProps) {
  const { t } = useI18n();
  const { title, body, severity, displayMode, cta, sentAt, readAt } = message;
  const inbox = displayMode === 'inbox' && t('layout.messageDisplay.inbox');
  return (
    <div
      className={classNames(
        'rounded-sm border border-current/20 bg-current/7 px-2.5 py-2',
        toneText[severityTones[severity]],
      )}
    >
      <div className="flex items-start gap-3 text-ink">
        <div dir={messageTextDirection(message)} className="min-w-0 flex-1">
          <p className="truncate font-medium">{title}</p>
          <p className="line-clamp-2 text-soft">{body}</p>
        </div>
        <Badge tone={severityTones[severity]}>
          {readAt ? t(`layout.messageSeverity.${severity}`) : t('layout.unread')}
        </Badge>
      </div>
      <div className="mt-2 flex items-center gap-1.5">
        <p className="me-auto truncate text-sm text-muted">
          {[inbox, formatMessageTime(sentAt)].filter(Boolean).join(' · ')}
        </p>
        <Button size="small" tone="quiet" onClick={onClose}>
          {t('layout.closeMessage')}
        </Button>
        {cta && (
          <Button size="small" onClick={onOpenCta}>
            {cta.label}
          </Button>
        )}
      </div>
    </div>
  );
}
