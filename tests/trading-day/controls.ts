import type { Locator, Page } from 'playwright-core';

type Scope = Page | Locator;

export const button = (scope: Scope, name: string | RegExp) =>
  scope.getByRole('button', { name, exact: true });

export const region = (page: Page, name: string) => page.getByRole('region', { name, exact: true });

export const see = (scope: Scope, text: string | RegExp) =>
  scope.getByText(text).filter({ visible: true }).first().waitFor();

export const openScreen = (page: Page, name: string) =>
  page.getByRole('navigation').getByRole('link', { name, exact: true }).click();

export const openTab = (page: Page, name: string) =>
  page.getByRole('tab', { name, exact: true }).click();

/** The symbol's row in the watchlist, once it has a price. */
export const watchlistRow = (page: Page, symbol: string) =>
  button(page, new RegExp(`^${symbol} \\$\\d`));
