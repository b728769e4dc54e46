import type { BrowserContext, Page } from '@playwright/test';

/**
 * Simulates the state set with `setDisk`. "full" is a full disk as Chromium reports it: a failed write closes the
 * database, which can't be opened until there is space. With "refusing", the database stays open, and only writes to
 * the key-value store fail.
 */
export async function simulateDisk(context: BrowserContext): Promise<void> {
  await context.addInitScript(() => {
    const state = () => sessionStorage.getItem('disk');
    const full = () => new DOMException('Full disk', 'QuotaExceededError');
    const { open, databases } = IDBFactory.prototype;
    IDBFactory.prototype.open = function (...args) {
      if (state() === 'full') throw full();
      return open.apply(this, args);
    };
    IDBFactory.prototype.databases = async function () {
      if (state() === 'full') throw full();
      return databases.apply(this);
    };
    const { put } = IDBObjectStore.prototype;
    IDBObjectStore.prototype.put = function (...args) {
      const request = put.apply(this, args);
      if (state() === (this.name === 'values' ? 'refusing' : 'full')) this.transaction.abort();
      return request;
    };
    const { commit } = IDBTransaction.prototype;
    IDBTransaction.prototype.commit = function () {
      if (state() !== 'full') return commit.apply(this);
      // Only the database gets an event, not the transaction.
      this.onabort = null;
      this.abort();
      this.db.close();
      setTimeout(() => this.db.dispatchEvent(new Event('close')));
    };
  });
}

export const setDisk = (page: Page, state: 'full' | 'refusing' | 'free') =>
  page.evaluate((next) => {
    if (next === 'free') sessionStorage.removeItem('disk');
    else sessionStorage.setItem('disk', next);
  }, state);
