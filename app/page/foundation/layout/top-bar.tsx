/*
 * Lays out the header: navigation button, home link, status readouts, and the controls for
 * language, notifications, help, settings and account. It holds no state of its own: the status
 * and the actions come from the caller, and the language from the i18n hook. The layout adapts
 * through CSS breakpoints alone, so parts for other widths are in the page but hidden.
 */
import { Menu as MenuIcon, Settings } from 'lucide-react';
import type { ReactNode } from 'react';
import { Link } from 'react-router';
import { LogoMark, Wordmark } from '../brand/logo';
import { supportedLanguages, useI18n } from '../i18n';
import { UpdateReadyButton } from '../notifications';
import { StatusReadout } from '../readouts';
import { IconButton, SelectField } from '../ui';
import { AccountMenu } from './account-menu';
import { HelpButton } from './help-button';
import { titleBarPadding } from './title-bar';
import type { WorkspaceStatus } from './use-workspace-status';

/**
 * Built once, since the list doesn't depend on the render. The code itself is the value handed to
 * `setLanguage`, and its capitals are the label: `en` shows as `EN`.
 */
const languages = supportedLanguages.map(({ code }) => ({
  value: code,
  label: code.toUpperCase(),
}));

interface TopBarProps {
  status: WorkspaceStatus;
  /**
   * Reachable below the `lg` width, where the button takes the place of the navigation rail.
   */
  onOpenNavigation: () => void;
  /**
   * Passed straight on to the account menu.
   */
  onOpenSupportTicket: () => void;
  /** The bell. */
  notifications: ReactNode;
}

export function TopBar({
  status,
  onOpenNavigation,
  onOpenSupportTicket,
  notifications,
}: TopBarProps) {
  const { language, setLanguage, t } = useI18n();
  // Rendered twice: inside the bar from the `md` width, and as a compact row beneath it on
  // narrower windows. `kind` is the React key in both, so it must differ among these summaries.
  const readouts = [status.account, status.marketFeed, status.marketSession];
  return (
    <header className="window-bar shrink-0 border-b border-line bg-bar">
      <div className={titleBarPadding()}>
        <div className="flex h-header items-center gap-3 px-4">
          <IconButton
            label={t('layout.openNavigation')}
            aria-haspopup="dialog"
            onClick={onOpenNavigation}
            className="lg:hidden"
          >
            <MenuIcon size={18} />
          </IconButton>
          <Link to="/watchlist" aria-label="Nimbrel home" className="flex items-center gap-3">
            <LogoMark />
            <Wordmark className="text-xl max-sm:hidden" />
          </Link>
          <dl className="ms-4 hidden min-w-0 gap-4 md:flex">
            {readouts.map((summary) => (
              <StatusReadout key={summary.kind} summary={summary} />
            ))}
          </dl>
          <div className="ms-auto flex items-center gap-2">
            <UpdateReadyButton />
            <SelectField
              label={t('common.language')}
              labelHidden
              title={t('common.language')}
              value={language}
              onChange={setLanguage}
              options={languages}
              className="w-16"
            />
            {notifications}
            <HelpButton />
            <Link
              to="/settings"
              aria-label={t('layout.settings')}
              title={t('layout.settings')}
              className="grid size-8 place-items-center rounded-sm text-soft transition-colors hover:bg-white/6 hover:text-ink"
            >
              <Settings size={18} aria-hidden />
            </Link>
            <AccountMenu onOpenSupportTicket={onOpenSupportTicket} />
          </div>
        </div>
      </div>
      <dl className="flex gap-4 border-t border-line px-4 py-2 md:hidden">
        {readouts.map((summary) => (
          <StatusReadout key={summary.kind} summary={summary} compact />
        ))}
      </dl>
    </header>
  );
}
