import type { DesktopBridge } from '../../../shared/desktop-bridge';

/** Room for the window's own buttons where the desktop app lays them over the page. */
export function titleBarPadding(): string {
  const { nimbrelShell } = window as Partial<DesktopBridge>;
  if (!nimbrelShell?.customTitleBar) return '';
  return nimbrelShell.platform === 'darwin' ? 'pl-[62px]' : 'pr-[140px]';
}
