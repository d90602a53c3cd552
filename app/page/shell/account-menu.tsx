import { CircleUserRound, LogOut } from 'lucide-react';
import { useAuth } from '../foundation/auth';
import { createLogger } from '../foundation/logger';
import { IconButton, Menu } from '../foundation/ui';
import type { ShellTexts } from './texts';

export function AccountMenu({ texts }: { texts: ShellTexts }) {
  const { user, signOut } = useAuth();
  return (
    <Menu
      label={texts.account}
      opener={(opener) => (
        <IconButton label={texts.account} {...opener}>
          <CircleUserRound size={18} />
        </IconButton>
      )}
      header={
        <>
          <p className="lang-text text-sm text-muted">{texts.signedInAs}</p>
          <p className="font-medium">{user?.displayName}</p>
          <p className="text-sm text-soft">{user?.email}</p>
        </>
      }
      items={[
        {
          label: texts.signOut,
          icon: <LogOut size={14} />,
          onSelect: () =>
            void signOut().catch((error: unknown) =>
              createLogger('Auth').warn('Sign-out failed:', error),
            ),
        },
      ]}
    />
  );
}
