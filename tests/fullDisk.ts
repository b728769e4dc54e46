import type { BrowserContext, Page } from '@playwright/test';

/**
 * A disk that can be full, as Chromium lets a page see one: the write that fails closes the database, and none can be
 * opened until there is room. One that is "refusing" takes no value of the key-value store, and closes nothing.
 */
export async function useSmallDisk(context: BrowserContext): Promise<void> {
  await context.addInitScript(() => {
    const state = () => sessionStorage.getItem('disk');
    const full = () => new DOMException('Full disk', 'QuotaExceededError');
    const { open, databases } = IDBFactory.prototype;
    IDBFactory.prototype.open = function (...wanted) {
      if (state() === 'full') throw full();
      return open.apply(this, wanted);
    };
    IDBFactory.prototype.databases = async function () {
      if (state() === 'full') throw full();
      return databases.apply(this);
    };
    const { put } = IDBObjectStore.prototype;
    IDBObjectStore.prototype.put = function (...wanted) {
      const request = put.apply(this, wanted);
      const { db } = this.transaction;
      if (state() === 'full') {
        this.transaction.abort();
        db.close();
        setTimeout(() => db.dispatchEvent(new Event('close')));
      } else if (state() && this.name === 'values') this.transaction.abort();
      return request;
    };
  });
}

export const setDisk = (page: Page, state: 'full' | 'refusing' | 'free') =>
  page.evaluate((next) => {
    if (next === 'free') sessionStorage.removeItem('disk');
    else sessionStorage.setItem('disk', next);
  }, state);
