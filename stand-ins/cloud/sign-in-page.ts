import { escapeHtml, renderPage } from '../web-page';
import type { GoogleAccount } from './accounts';

/** One link per account and one to refuse. Each is this page's address plus the choice. */
export function renderSignInPage(address: string, accounts: GoogleAccount[]): string {
  const link = (choice: string, label: string) =>
    `<a href="${escapeHtml(`${address}&choice=${encodeURIComponent(choice)}`)}">${label}</a>`;
  const links = accounts.map(({ email, name }) =>
    link(email, `Continue as ${escapeHtml(name)}<small>${escapeHtml(email)}</small>`),
  );
  return renderPage(
    'Local sign-in',
    `<p>This page stands in for Google. Nothing leaves this computer.</p>${links.join('')}${link('refuse', 'Cancel')}`,
  );
}

export function renderRefusal(reason: string): string {
  return renderPage('Access blocked', `<p>${escapeHtml(reason)}</p>`);
}
