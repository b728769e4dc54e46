import { mkdir, mkdtemp, readdir, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { BrowserContext, Page } from '@playwright/test';
import type { Device } from '../../src/dev/DevicePage';
import { backendClient } from '../backend';
import { setDisk, simulateDisk } from '../fullDisk';
import { expect, test } from '../kinzo';
import { signIn } from '../pages/enter';
import { saveFromHome } from '../pages/libraryPage';

declare const device: Device;

async function openDevicePage(context: BrowserContext): Promise<Page> {
  const page = await context.newPage();
  await page.goto('/dev.html?page=device');
  await expect(page.getByRole('heading', { name: 'Device' })).toBeVisible();
  return page;
}

const read = (page: Page, key: string) => page.evaluate((name) => device.keyValueStore.getString(name), key);

test('data written just before a page closes is saved', async ({ context }) => {
  const page = await openDevicePage(context);
  const reloaded = page.waitForEvent('domcontentloaded');
  await page.evaluate(() => {
    device.keyValueStore.set('shrinks', 'x'.repeat(3_000_000));
    device.keyValueStore.set('gone', 'x'.repeat(100_000));
    device.keyValueStore.set('flag', true);
    addEventListener('pagehide', () => {
      device.keyValueStore.set('large', '映é'.repeat(2_500_000));
      device.keyValueStore.set('shrinks', '');
      device.keyValueStore.remove('gone');
    });
    location.reload();
  });
  await reloaded;
  await page.getByRole('heading', { name: 'Device' }).waitFor();
  const found = await page.evaluate(() => ({
    keys: device.keyValueStore
      .keys()
      .filter((key) => ['flag', 'gone', 'large', 'shrinks'].includes(key))
      .sort(),
    isWhole: device.keyValueStore.getString('large') === '映é'.repeat(2_500_000),
    shrinks: device.keyValueStore.getString('shrinks'),
    flag: device.keyValueStore.getBoolean('flag'),
  }));
  expect(found).toEqual({ keys: ['flag', 'large', 'shrinks'], isWhole: true, shrinks: '', flag: true });
});

for (const [reason, waits, result] of [
  ['UnknownError', true, 'The browser can’t open Kinzo’s saved data.'],
  ['AbortError', true, 'The browser can’t open Kinzo’s saved data.'],
  ['SecurityError', false, 'This browser doesn’t let Kinzo save anything'],
  ['InvalidStateError', false, 'This browser doesn’t let Kinzo save anything'],
] as const) {
  test(`Kinzo starts without its data after ${reason}, and says why`, async ({ page }) => {
    await page.addInitScript((name) => {
      IDBFactory.prototype.open = () => {
        throw new DOMException('', name);
      };
    }, reason);
    await page.clock.install();
    await page.goto('/');
    if (waits) {
      await expect(page.getByText('Kinzo is waiting for its saved data.')).toBeVisible();
      await page.clock.fastForward(15_000);
    }
    await expect(page.getByRole('status').filter({ hasText: result })).toBeVisible();
    await expect(page.getByRole('button', { name: 'Continue without account' })).toBeVisible();
  });
}

test('stores 50 MB, and a small write stays fast', async ({ context }) => {
  const page = await openDevicePage(context);
  await page.evaluate(() => {
    for (let n = 0; n < 50; n++) device.keyValueStore.set(`cache${n}`, `${n}`.padEnd(1_000_000, 'x'));
  });
  await page.reload();
  await page.getByRole('heading', { name: 'Device' }).waitFor();
  const sizes = await page.evaluate(() =>
    Array.from({ length: 50 }, (_, n) => device.keyValueStore.getString(`cache${n}`)?.length),
  );
  expect(sizes).toEqual(Array(50).fill(1_000_000));
  const [median = 0, ofAll = 0] = await page.evaluate(async () => {
    const times: number[] = [];
    for (let n = 0; n < 21; n++) {
      const began = performance.now();
      device.keyValueStore.set('small', String(n));
      await Promise.resolve();
      times.push(performance.now() - began);
    }
    const began = performance.now();
    JSON.stringify(Array.from({ length: 50 }, (_, n) => device.keyValueStore.getString(`cache${n}`)));
    return [times.sort((a, b) => a - b)[10], performance.now() - began];
  });
  // Much faster than rewriting all data.
  expect(median).toBeLessThan(ofAll / 5);
});

test('the newest tab owns the store, and the other one can take it back', async ({ context }) => {
  const first = await openDevicePage(context);
  await first.evaluate(() => {
    device.keyValueStore.set('list', 'from the first tab');
    setInterval(() => device.keyValueStore.set('list', 'an old list, written again'), 1);
    addEventListener('pagehide', () => device.keyValueStore.set('list', 'an old list, written at the end'));
  });
  const second = await openDevicePage(context);
  await expect(first.getByText('Kinzo has moved to another tab.')).toBeVisible();
  await second.evaluate(() => device.keyValueStore.set('list', 'from the second tab'));
  const reloaded = first.waitForEvent('domcontentloaded');
  await first.getByRole('button', { name: 'Continue here' }).click();
  await reloaded;
  await expect(first.getByRole('heading', { name: 'Device' })).toBeVisible();
  expect(await read(first, 'list')).toBe('from the second tab');
  await expect(second.getByText('Kinzo has moved to another tab.')).toBeVisible();
});

test("tabs that the browser reloads in the background don't take over the store", async ({ context }) => {
  const resting = await openDevicePage(context);
  const inUse = await openDevicePage(context);
  const notice = 'Kinzo has moved to another tab.';
  await expect(resting.getByText(notice)).toBeVisible();
  await resting.reload();
  await expect(resting.getByText(notice)).toBeVisible();

  const unseen = await context.newPage();
  await unseen.addInitScript(() => {
    Object.defineProperty(document, 'visibilityState', { value: 'hidden', configurable: true });
  });
  const events: string[] = [];
  inUse.on('domcontentloaded', () => events.push('rests'));
  await unseen.goto('/dev.html?page=device', { waitUntil: 'networkidle' });
  events.push('looked at');
  await unseen.evaluate(() => {
    Object.defineProperty(document, 'visibilityState', { value: 'visible' });
    document.dispatchEvent(new Event('visibilitychange'));
  });
  await expect(unseen.getByRole('heading', { name: 'Device' })).toBeVisible();
  await expect(inUse.getByText(notice)).toBeVisible();
  expect(events).toEqual(['looked at', 'rests']);
});

test("a tab that doesn't release the store is reported, and closing it is enough", async ({ context }) => {
  const hanging = await openDevicePage(context);
  await hanging.evaluate(() => device.keyValueStore.set('list', 'kept'));
  // Simulates a page that is too busy to release its lock.
  await hanging.goto('/no-such-picture.png');
  await hanging.evaluate(() => void navigator.locks.request('kinzo-store', () => new Promise(() => {})));
  const page = await context.newPage();
  await page.goto('/dev.html?page=device');
  await expect(page.getByText('Kinzo is open in another tab that isn’t responding.')).toBeVisible();
  // Replies like a page that hosts a watch party, but then doesn't respond to "Continue here".
  await hanging.evaluate(() => new BroadcastChannel('kinzo-store').postMessage('hosting'));
  await expect(page.getByText('isn’t responding')).toBeHidden();
  await page.getByRole('button', { name: 'Continue here' }).click();
  await expect(page.getByText('isn’t responding')).toBeVisible();
  await hanging.close();
  await expect(page.getByRole('heading', { name: 'Device' })).toBeVisible();
  await expect(page.getByText('isn’t responding')).toBeHidden();
  expect(await read(page, 'list')).toBe('kept');
});

for (const [state, notice] of [
  ['full', 'The disk is full.'],
  ['refusing', 'The browser isn’t saving'],
] as const) {
  test(`data that a ${state} disk refused is saved once there is space`, async ({ context }) => {
    await simulateDisk(context);
    const page = await openDevicePage(context);
    await page.evaluate(async () => {
      device.keyValueStore.set('list', 'before');
      await device.secureStore.set('session', 'kept');
    });
    await setDisk(page, state);
    await page.evaluate(async () => {
      device.keyValueStore.set('list', 'on a full disk');
      await device.secureStore.set('token', 'fresh');
    });
    await expect(page.getByText(notice)).toBeVisible();
    expect(await page.evaluate(() => device.secureStore.get('token'))).toBe('fresh');
    expect(await page.evaluate(() => device.secureStore.get('session'))).toBe('kept');
    // The next page waits until this one has saved all pending writes.
    const next = await context.newPage();
    await next.goto('/dev.html?page=device');
    await expect(next.getByText('Keep that tab open')).toBeVisible();
    await setDisk(page, 'free');
    await expect(next.getByRole('heading', { name: 'Device' })).toBeVisible();
    expect(await read(next, 'list')).toBe('on a full disk');
    expect(await next.evaluate(() => device.secureStore.get('token'))).toBe('fresh');
  });
}

test('databases that the browser deletes on a full disk are written again', async ({ context, baseURL }) => {
  await simulateDisk(context);
  const page = await openDevicePage(context);
  await page.evaluate(async () => {
    device.keyValueStore.set('list', 'before');
    await device.secureStore.set('session', 'kept');
  });
  await setDisk(page, 'full');
  await page.evaluate(() => device.keyValueStore.set('place', 'on a full disk'));
  await expect(page.getByText('The disk is full.')).toBeVisible();
  const browser = await context.newCDPSession(page);
  await browser.send('Storage.clearDataForOrigin', { origin: baseURL, storageTypes: 'indexeddb' });
  await setDisk(page, 'free');
  const next = await openDevicePage(context);
  expect([await read(next, 'list'), await read(next, 'place')]).toEqual(['before', 'on a full disk']);
  expect(await next.evaluate(() => device.secureStore.get('session'))).toBe('kept');
});

test("data that the user clears in the browser isn't restored by the next write", async ({ context, baseURL }) => {
  const page = await openDevicePage(context);
  await page.evaluate(async () => {
    const opened = indexedDB.open('kinzo-store-1');
    await new Promise((resolve) => (opened.onsuccess = resolve));
    // An endless transaction, which keeps the store's own write pending until the data is cleared.
    const table = opened.result.transaction('values', 'readwrite').objectStore('values');
    const readAgain = () => {
      table.count().onsuccess = readAgain;
    };
    readAgain();
    device.keyValueStore.set('list', 'private');
  });
  const browser = await context.newCDPSession(page);
  await browser.send('Storage.clearDataForOrigin', { origin: baseURL, storageTypes: 'all' });
  await page.evaluate(() => device.keyValueStore.set('place', 'private'));
  // The page reloads automatically, and can't respond meanwhile.
  const keys = () => page.evaluate(() => device.keyValueStore.keys()).catch(() => undefined);
  await expect.poll(async () => (await keys())?.includes('list')).toBe(false);
});

test('a database that stays unreadable is set aside, and the new one is kept', async ({ context }) => {
  const before = await openDevicePage(context);
  await before.evaluate(() => device.keyValueStore.set('list', 'unreadable'));
  await before.close();
  await context.addInitScript(() => {
    const damaged = new DOMException('Damaged', 'UnknownError');
    const { getAll } = IDBObjectStore.prototype;
    IDBObjectStore.prototype.getAll = function (...args) {
      if (this.transaction.db.name === 'kinzo-store-1') throw damaged;
      return getAll.apply(this, args);
    };
    // As in Firefox.
    IDBFactory.prototype.databases = () => Promise.reject(damaged);
  });
  const page = await context.newPage();
  await page.clock.install();
  await page.goto('/dev.html?page=device');
  await expect(page.getByText('Kinzo is waiting for its saved data.')).toBeVisible();
  await page.clock.fastForward(15_000);
  await expect(page.getByRole('heading', { name: 'Device' })).toBeVisible();
  expect(await read(page, 'list')).toBeUndefined();
  await page.evaluate(() => device.keyValueStore.set('list', 'new'));
  await page.reload();
  await expect(page.getByRole('heading', { name: 'Device' })).toBeVisible();
  expect(await read(page, 'list')).toBe('new');
});

test('data that another program has locked at the start is not replaced by a new database', async ({ context }) => {
  const first = await openDevicePage(context);
  await first.evaluate(() => device.keyValueStore.set('list', 'kept'));
  // The next page opens once the data is stored.
  const before = await openDevicePage(context);
  // As earlier versions left it, without the database's number.
  await before.evaluate(() => localStorage.clear());
  await before.close();
  await context.addInitScript(() => {
    const locked = new DOMException('Locked', 'UnknownError');
    const { databases, open } = IDBFactory.prototype;
    const refusals = { databases: 2, open: 2 };
    // In Firefox, one locked database also prevents listing the others, but not opening them.
    IDBFactory.prototype.databases = function () {
      return refusals.databases-- > 0 ? Promise.reject(locked) : databases.call(this);
    };
    IDBFactory.prototype.open = function (...args) {
      if (args[0] === 'kinzo-store-1' && refusals.open-- > 0) throw locked;
      return open.apply(this, args);
    };
  });
  const page = await openDevicePage(context);
  expect(await read(page, 'list')).toBe('kept');
});

test("a session that began without the saved data doesn't replace the stored one", async ({ context }) => {
  const before = await openDevicePage(context);
  await before.evaluate(() => device.secureStore.set('token', 'of the stored user'));
  await before.close();
  const page = await context.newPage();
  await page.addInitScript(() => {
    const { open } = IDBFactory.prototype;
    IDBFactory.prototype.open = function (...args) {
      if (args[0].startsWith('kinzo-store')) throw new DOMException('Locked', 'UnknownError');
      return open.apply(this, args);
    };
  });
  await page.clock.install();
  await page.goto('/dev.html?page=device');
  await expect(page.getByText('Kinzo is waiting for its saved data.')).toBeVisible();
  await page.clock.fastForward(15_000);
  await expect(page.getByRole('heading', { name: 'Device' })).toBeVisible();
  await page.evaluate(() => device.secureStore.set('token', 'of another user'));
  await page.close();
  const next = await openDevicePage(context);
  expect(await next.evaluate(() => device.secureStore.get('token'))).toBe('of the stored user');
});

test('the app starts after its files on the disk were damaged', async ({ playwright, launchOptions, baseURL }) => {
  const folder = await mkdtemp(join(tmpdir(), 'kinzo-browser-'));
  const start = async () => {
    const context = await playwright.chromium.launchPersistentContext(folder, { ...launchOptions, baseURL });
    return { context, page: await openDevicePage(context) };
  };
  const { context, page } = await start();
  await page.evaluate(() => device.keyValueStore.set('list', 'x'.repeat(100_000)));
  await context.close();
  const files = await readdir(join(folder, 'Default', 'IndexedDB'), { recursive: true, withFileTypes: true });
  for (const file of files.filter((entry) => entry.isFile())) {
    await writeFile(join(file.parentPath, file.name), 'damaged');
  }
  const again = await start();
  await again.page.evaluate(() => device.keyValueStore.set('list', 'new'));
  await again.page.reload();
  await expect(again.page.getByRole('heading', { name: 'Device' })).toBeVisible();
  expect(await read(again.page, 'list')).toBe('new');
  await again.context.close();
  await rm(folder, { recursive: true });
});

test('without any browser storage, a session still lasts longer than an hour', async ({
  playwright,
  launchOptions,
  baseURL,
  world,
}) => {
  const folder = await mkdtemp(join(tmpdir(), 'kinzo-browser-'));
  await mkdir(join(folder, 'Default'));
  const blocked = { profile: { default_content_setting_values: { cookies: 2 } } };
  await writeFile(join(folder, 'Default', 'Preferences'), JSON.stringify(blocked));
  const context = await playwright.chromium.launchPersistentContext(folder, { ...launchOptions, baseURL });
  const page = await context.newPage();
  const backend = backendClient(world.backend);
  const account = await backend.createAccount();
  await signIn(page, account);
  await backend.advanceClock(61 * 60_000);
  await saveFromHome(page, 'The Quiet Machine');
  const { request, profileId } = await backend.signIn(account.email, account.password);
  const saved = async () => (await request('GET', `/sync/snapshot?profileId=${profileId}`)).data.library.length;
  await expect.poll(saved).toBe(1);
  await context.close();
  await rm(folder, { recursive: true });
});

test('a secret survives a reload and is never stored unencrypted', async ({ context }) => {
  const page = await openDevicePage(context);
  await page.evaluate(async () => {
    await Promise.all([device.secureStore.set('token', 'old'), device.secureStore.set('token', 'open-sesame')]);
  });
  await page.reload();
  await expect(page.getByRole('heading', { name: 'Device' })).toBeVisible();
  expect(await page.evaluate(() => device.secureStore.get('token'))).toBe('open-sesame');
  const stored = await page.evaluate(async () => {
    const opened = indexedDB.open('kinzo-secrets');
    await new Promise((resolve) => (opened.onsuccess = resolve));
    const all = ['secrets', 'keys'].map(
      (table) =>
        new Promise<unknown[]>((resolve) => {
          const request = opened.result.transaction(table).objectStore(table).getAll();
          request.onsuccess = () => resolve(request.result);
        }),
    );
    const [[sealed], [key]] = (await Promise.all(all)) as [[{ text: ArrayBuffer }], [CryptoKey]];
    return { text: new TextDecoder().decode(sealed.text), isKeyReadable: key.extractable };
  });
  expect(stored.text).not.toContain('sesame');
  expect(stored.isKeyReadable).toBe(false);
  await page.evaluate(() => device.secureStore.remove('token'));
  expect(await page.evaluate(() => device.secureStore.get('token'))).toBeNull();
});

test("a browser that can't store keys keeps secrets in memory, and opens further tabs", async ({ context }) => {
  await context.addInitScript(() => {
    IDBObjectStore.prototype.add = () => {
      throw new DOMException('', 'DataCloneError');
    };
  });
  const page = await openDevicePage(context);
  await page.evaluate(() => device.secureStore.set('token', 'open-sesame'));
  expect(await page.evaluate(() => device.secureStore.get('token'))).toBe('open-sesame');
  await openDevicePage(context);
});

test('an unreadable secret counts as missing after a minute, but nothing is deleted', async ({ page }) => {
  await page.addInitScript(() => {
    const { get, put } = IDBObjectStore.prototype;
    const check = (table: IDBObjectStore, key: unknown) => {
      if (table.transaction.db.name === 'kinzo-secrets' && key === 'token' && sessionStorage.getItem('unreadable')) {
        throw new DOMException('', 'UnknownError');
      }
    };
    IDBObjectStore.prototype.get = function (key) {
      check(this, key);
      return get.call(this, key);
    };
    IDBObjectStore.prototype.put = function (value, key) {
      check(this, key);
      return put.call(this, value, key);
    };
  });
  await page.clock.install();
  const start = async () => {
    await page.goto('/dev.html?page=device');
    await expect(page.getByRole('heading', { name: 'Device' })).toBeVisible();
  };
  const secret = (name: string) =>
    page.evaluate((key) => device.secureStore.get(key).catch((error) => error.name), name);
  await start();
  await page.evaluate(async () => {
    await device.secureStore.set('server', 'kept');
    await device.secureStore.set('token', 'old');
    sessionStorage.setItem('unreadable', 'yes');
  });
  await start();
  expect(await secret('token')).toBe('UnknownError');
  await page.clock.fastForward(60_000);
  expect(await secret('token')).toBeNull();
  await page.evaluate(() => sessionStorage.removeItem('unreadable'));
  await start();
  expect(await secret('token')).toBe('old');
  await page.evaluate(() => {
    sessionStorage.setItem('unreadable', 'yes');
    return device.secureStore.set('token', 'new');
  });
  await start();
  expect([await secret('token'), await secret('server')]).toEqual(['new', 'kept']);
});
