import type { Locator, Page } from '@playwright/test';

// Controls as a person finds them: by their role and their whole name.

export const button = (within: Page | Locator, name: string | RegExp) =>
  within.getByRole('button', { name, exact: true });
/** By what a screen reader tells after the words that the button shows. */
export const described = (within: Page | Locator, description: string | RegExp, name: string | RegExp = /./) =>
  within.getByRole('button', { name, description, exact: true });
export const press = (within: Page | Locator, name: string | RegExp) => button(within, name).click();
export const field = (page: Page, name: string) => page.getByRole('textbox', { name, exact: true });
export const heading = (page: Page, name: string) => page.getByRole('heading', { name, exact: true });

/** A badge may follow in its name. */
export const openTab = (page: Page, name: string) => page.getByRole('tab', { name: new RegExp(`^${name}`) }).click();
