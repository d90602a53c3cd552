/*
 * Shows a menu behind an icon button, with the signed-in user's name and email on top and sign-out
 * as its one item. Without a user those two lines stay empty.
 */
import { CircleUserRound, LogOut } from 'lucide-react';
import { useAuth } from '../foundation/auth';
import { useI18n } from '../foundation/i18n';
import { createLogger } from '../foundation/logger';
import { IconButton, Menu } from '../foundation/ui';

export function AccountMenu() {
  const { t } = useI18n();
  const { user, signOut } = useAuth();
  return (
    <Menu
      label={t('layout.accountMenu')}
      opener={(opener) => (
        <IconButton label={t('layout.accountMenu')} {...opener}>
          <CircleUserRound size={18} />
        </IconButton>
      )}
      header={
        <>
          <p className="text-sm text-muted">
            <span className="lang-text">{t('layout.signedInAs')}</span>
          </p>
          <p className="font-medium">{user?.displayName}</p>
          <p className="text-sm text-soft">{user?.email}</p>
        </>
      }
      items={[
        {
          label: t('layout.signOut'),
          icon: <LogOut size={14} />,
          // The menu doesn't wait for the sign-out. The `catch` turns a failure into a logged
          // warning; otherwise it would reach the window as an unhandled rejection, which
          // `reportStrayErrors` reports as an error.
          onSelect: () =>
            void signOut().catch((error: unknown) =>
              createLogger('Auth').warn('Sign-out failed:', error),
            ),
        },
      ]}
    />
  );
}
