/*
 * Lays out the window: a fixed header with navigation, server status, language choice and account
 * menu, above a main area that scrolls by itself. The health hook drives both the status dot and a
 * toast that announces the server's return. That toast needs a memory of the loss, which is kept
 * here because the hook gives just the present state.
 */
import { useState, type ReactNode } from 'react';
import { NavLink } from 'react-router';
import type { DesktopBridge } from '../../shared/desktop-bridge';
import { LogoMark, Wordmark } from '../foundation/brand/logo';
import { supportedLanguages, useI18n } from '../foundation/i18n';
import { classNames, SelectField, StatusDot, Toast, ToastStack, type Tone } from '../foundation/ui';
import { AccountMenu } from './account-menu';
import { screenLinks } from './screens';
import { useShellTexts } from './texts';
import { useServerHealth, type ServerHealth } from './use-server-health';

/**
 * Keyed by every state of `ServerHealth`, so a state added there fails the type check until it has
 * a tone here.
 */
const stateTones: Record<ServerHealth['state'], Tone> = {
  checking: 'info',
  online: 'accent',
  lost: 'loss',
};

/**
 * The options show the code in capitals, `HE` for `he`, while the value stays the code that
 * `setLanguage` takes.
 */
const languages = supportedLanguages.map(({ code }) => ({
  value: code,
  label: code.toUpperCase(),
}));

/** Room for the window's own buttons, which the desktop app lays over the header. */
function headerPadding(): string {
  // In a plain browser the bridge is missing, and without a custom title bar nothing covers the
  // header, so both get even padding. On macOS the buttons sit at the left, so the room is made
  // there; on other platforms it's at the right.
  const { nimbrelShell } = window as Partial<DesktopBridge>;
  if (!nimbrelShell?.customTitleBar) return 'px-4';
  return nimbrelShell.platform === 'darwin' ? 'pr-4 pl-[78px]' : 'pr-[140px] pl-4';
}

/** The header with the way to each screen, and the screen below it. */
export function WorkspaceFrame({ children }: { children: ReactNode }) {
  const { language, setLanguage, t } = useI18n();
  const texts = useShellTexts();
  const { state } = useServerHealth();
  // Stays true from a loss until the toast is dismissed. The toast also needs `online`, so it
  // waits while the server is away, shows on its return, and goes again if the server is lost once
  // more.
  const [wasLost, setWasLost] = useState(false);
  // Set during rendering, which React allows for a component's own state: it renders again at
  // once, without an effect. The `!wasLost` check is what keeps this from looping.
  if (state === 'lost' && !wasLost) setWasLost(true);

  return (
    <div className="flex h-dvh flex-col">
      <header
        className={classNames(
          'window-bar flex h-header shrink-0 items-center gap-3 border-b border-line bg-bar',
          headerPadding(),
        )}
      >
        <LogoMark />
        <Wordmark />
        <nav aria-label={t('layout.navigation')} className="ms-4 flex gap-1">
          {screenLinks.map(({ id, path }) => (
            <NavLink
              key={id}
              to={path}
              className={({ isActive }) =>
                classNames(
                  'lang-text rounded-sm px-2.5 py-1.5 font-medium whitespace-nowrap transition-colors',
                  isActive ? 'bg-white/6 text-ink' : 'text-muted hover:text-soft',
                )
              }
            >
              {t(`nav.${id}`)}
            </NavLink>
          ))}
        </nav>
        <div className="ms-auto flex items-center gap-3">
          <p role="status" title={`${texts.server}: ${texts.serverStates[state]}`} className="px-2">
            <StatusDot tone={stateTones[state]} live={state === 'online'} />
            <span className="sr-only">
              {texts.server}: {texts.serverStates[state]}
            </span>
          </p>
          <SelectField
            label={t('common.language')}
            labelHidden
            title={t('common.language')}
            value={language}
            onChange={setLanguage}
            options={languages}
            className="w-18"
          />
          <AccountMenu />
        </div>
      </header>
      <main className="chart-paper flex-1 overflow-y-auto">{children}</main>
      <ToastStack label={texts.messages}>
        {wasLost && state === 'online' && (
          <Toast
            tone="gain"
            title={texts.serverBack}
            dismissLabel={texts.dismiss}
            durationMs={5_000}
            onDismiss={() => setWasLost(false)}
          >
            {texts.serverBackNote}
          </Toast>
        )}
      </ToastStack>
    </div>
  );
}
