import { LifeBuoy, LogOut } from 'lucide-react';
import { useState } from 'react';
import { useAuth } from '../auth';
import { useI18n } from '../i18n';
import { createLogger } from '../logger';
import { Button, Menu } from '../ui';
import { UserAvatar } from './user-avatar';

/** Shows the signed-in user and offers sign-out. */
export function AccountMenu({ onOpenSupportTicket }: { onOpenSupportTicket: () => void }) {
  const { t } = useI18n();
  const { user, signOut } = useAuth();
  const [signingOut, setSigningOut] = useState(false);
  if (!user) return null;

  async function leave() {
    setSigningOut(true);
    try {
      await signOut();
    } catch (error) {
      createLogger('Auth').warn('Sign-out failed:', error);
    } finally {
      setSigningOut(false);
    }
  }

  const { displayName, email } = user;
  const name = displayName || email || 'Nimbrel trader';
  return (
    <Menu
      label={t('layout.accountMenu')}
      opener={(opener) => (
        <Button
          {...opener}
          tone="quiet"
          aria-label={t('layout.accountMenu')}
          title={name}
          icon={<UserAvatar user={user} size={28} />}
          className="w-8 rounded-full! px-0!"
        />
      )}
      header={
        <div className="flex items-center gap-3">
          <UserAvatar user={user} size={40} />
          <div>
            <p className="text-sm text-muted">{t('layout.signedInAs')}</p>
            <p className="font-medium">{name}</p>
            {email && email !== name && <p className="text-sm text-soft">{email}</p>}
          </div>
        </div>
      }
      items={[
        {
          label: t('layout.reportIssue'),
          icon: <LifeBuoy size={14} />,
          onSelect: onOpenSupportTicket,
        },
        {
          label: t(signingOut ? 'layout.signingOut' : 'layout.signOut'),
          icon: <LogOut size={14} />,
          disabled: signingOut,
          onSelect: () => void leave(),
        },
      ]}
    />
  );
}
