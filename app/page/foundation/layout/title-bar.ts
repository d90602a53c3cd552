import type { DesktopBridge } from '../../../shared/desktop-bridge';

/** Leaves room for the native window buttons that the desktop app overlays on the page. */
export function titleBarPadding(): string {
  const { nimbrelShell } = window as Partial<DesktopBridge>;
  if (!nimbrelShell?.customTitleBar) return '';
  return nimbrelShell.platform === 'darwin' ? 'pl-[62px]' : 'pr-[140px]';
}
