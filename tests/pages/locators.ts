import type { Locator, Page } from '@playwright/test';

export const button = (within: Page | Locator, name: string | RegExp) =>
  within.getByRole('button', { name, exact: true });
export const described = (within: Page | Locator, description: string | RegExp, name: string | RegExp = /./) =>
  within.getByRole('button', { name, description, exact: true });
export const press = (within: Page | Locator, name: string | RegExp) => button(within, name).click();
export const field = (page: Page, name: string) => page.getByRole('textbox', { name, exact: true });
export const heading = (page: Page, name: string) => page.getByRole('heading', { name, exact: true });

/** Finds the tab by the start of its name, which may end with a badge. */
export const openTab = (page: Page, name: string) => page.getByRole('tab', { name: new RegExp(`^${name}`) }).click();
