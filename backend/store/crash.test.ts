import { constants } from 'node:buffer';
import { type ChildProcess, spawn, spawnSync } from 'node:child_process';
import {
  appendFileSync,
  mkdirSync,
  mkdtempSync,
  promises,
  readdirSync,
  readFileSync,
  rmSync,
  type StatsFs,
  statSync,
  truncateSync,
} from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';
import { backendClient } from '../../tests/backend';
import { openJournal } from './journal';
import { createStore } from './store';

const home = mkdtempSync(join(tmpdir(), 'kinzo-crash-'));
afterAll(() => rmSync(home, { recursive: true, force: true }));

async function startBackend(...flags: string[]) {
  const child = spawn(process.execPath, [...flags, '--import', 'tsx', 'backend/main.ts'], {
    env: { ...process.env, KINZO_HOME: home, KINZO_PORT: '0', KINZO_TEST: '' },
    stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
  });
  const ready = await new Promise<{ address: string }>((resolve, reject) => {
    child.once('message', (message) => resolve(message as { address: string }));
    child.once('exit', () => reject(new Error('The backend ended before it was ready')));
  });
  return { child, client: backendClient(ready.address) };
}

const stopped = (child: ChildProcess) =>
  new Promise((resolve) => {
    child.once('exit', resolve);
    child.kill();
  });

test('killed in the middle of a thousand writes, the backend comes back with every one it had answered', async () => {
  const first = await startBackend();
  const phone = await first.client.createAccount({ confirmed: false });
  const { profileId, email, password } = phone;
  const answered: string[] = [];
  const write = async (number: number) => {
    const imdbId = `tt${number}`;
    const at = new Date().toISOString();
    const library = [{ imdbId, type: 'movie', title: imdbId, addedAt: at, updatedAt: at }];
    await phone.ask('POST', '/sync/library', { profileId, library });
    if (answered.push(imdbId) === 400) first.child.kill('SIGKILL');
  };
  // Each writer waits for its answer before it goes on: sent all at once, every write could be answered before the kill.
  const writer = async (from: number) => {
    for (let number = from; number < from + 20; number++) await write(number);
  };
  await Promise.allSettled(Array.from({ length: 50 }, (_, index) => writer(index * 20)));
  expect(answered.length).toBeGreaterThanOrEqual(400);
  expect(answered.length).toBeLessThan(1000);

  const second = await startBackend();
  const again = await second.client.signIn(email, password);
  const { data } = await again.ask('GET', `/sync/snapshot?profileId=${profileId}`);
  const kept = new Set(data.library.map(({ imdbId }: { imdbId: string }) => imdbId));
  expect(answered.filter((imdbId) => !kept.has(imdbId))).toEqual([]);
  await stopped(second.child);
});

test('a second Kinzo shares the accounts of the first, and keeps them when the first ends', async () => {
  const first = await startBackend();
  const { email, password } = await first.client.createAccount({ confirmed: false });
  const second = await startBackend();
  expect(second.client.address).toBe(first.client.address);
  await second.client.signIn(email, password);
  first.child.kill('SIGKILL');
  await expect.poll(() => second.client.signIn(email, password).catch(() => null)).toBeTruthy();
  await stopped(second.child);
});

test('a backend with little memory outlives strangers who name endless addresses', async () => {
  const { child, client } = await startBackend('--max-old-space-size=48');
  const attack = async (writer: number) => {
    for (let number = 0; number < 25; number++) {
      const email = `${writer} ${number} ${'x'.repeat(60_000)}`;
      const body = new URLSearchParams({ email });
      await fetch(`${client.address}/sites/password/code`, { method: 'POST', body });
      await client.call('POST', '/auth/login', { email, password: 'x' });
    }
  };
  await Promise.all(Array.from({ length: 20 }, (_, writer) => attack(writer)));
  await client.createAccount({ confirmed: false });
  await stopped(child);
});

test.each([
  ['a crash cut short', '[["numbers","a","two",3],["numbers","a","thr'],
  ['a power failure left blank', `thr${'\0'.repeat(40)}\n`],
])('a write that %s counts as never made, and the file heals', async (_what, left) => {
  const folder = mkdtempSync(join(home, 'cut-'));
  const path = join(folder, 'data.jsonl');
  const open = () => {
    const store = createStore(openJournal(path));
    return { store, table: store.table<number>('numbers') };
  };
  const before = open();
  before.table.set('a', 'one', 1);
  before.table.set('a', 'two', 2);
  before.table.delete('a', 'one');
  await before.store.close();
  appendFileSync(path, left);
  appendFileSync(`${path}.new`, left);

  const after = open();
  await expect.poll(() => readdirSync(folder)).toEqual(['data.jsonl']);
  expect([...after.table.of('a')]).toEqual([['two', 2]]);
  after.table.set('b', 'four', 4);
  after.store.forget('a');
  await after.store.close();
  expect(readFileSync(path, 'utf8')).not.toContain('thr');
  expect(readdirSync(folder)).toEqual(['data.jsonl']);

  const last = open();
  expect([last.table.of('a').size, last.table.get('b', 'four')]).toEqual([0, 4]);
  await last.store.close();
});

test('a file longer than any text can be is read', () => {
  const path = join(mkdtempSync(join(home, 'long-')), 'data.jsonl');
  const written = { name: 'é'.repeat(1_500_000) };
  for (const id of ['one', 'two']) appendFileSync(path, `${JSON.stringify([['texts', 'a', id, written]])}\n`);
  truncateSync(path, constants.MAX_STRING_LENGTH + 1);
  expect([...createStore(openJournal(path)).table('texts').of('a')]).toEqual([
    ['one', written],
    ['two', written],
  ]);
});

test('what a deleted account had soon leaves the disk, and nothing that is written meanwhile is lost', async () => {
  const path = join(mkdtempSync(join(home, 'deleted-')), 'data.jsonl');
  const store = createStore(openJournal(path));
  const table = store.table<string>('texts');
  const leaves = (text: string) => expect.poll(() => readFileSync(path, 'utf8').includes(text)).toBe(false);
  await store.keep(async () => {
    for (let id = 0; id < 20_000; id++) table.set('kept', `${id}`, 'x'.repeat(200));
    table.set('first', 'name', 'Anna');
    table.set('second', 'name', 'Benjamin');
  });
  await store.keep(async () => store.forget('first'));
  await store.keep(async () => store.forget('second'));
  let writes = 0;
  for (; readFileSync(path, 'utf8').includes('Anna'); writes++) {
    await store.keep(async () => table.set('kept', `${writes}`, 'changed'));
  }
  expect(writes).toBeGreaterThan(0);
  await leaves('Benjamin');
  const held = [...table.of('kept')];
  await store.close();
  expect([...createStore(openJournal(path)).table('texts').of('kept')]).toEqual(held);
});

test('a disk that does not keep the names in a folder safe when told takes the first account too', async () => {
  const folder = await promises.open(home);
  const sync = vi.spyOn(Object.getPrototypeOf(folder), 'sync').mockRejectedValue(new Error('Invalid argument'));
  await folder.close();
  const store = createStore(openJournal(join(mkdtempSync(join(home, 'network-')), 'data.jsonl')));
  await store.keep(async () => store.table('accounts').set('a', 'name', 'Anna'));
  await store.close();
  expect(sync).toHaveBeenCalled();
  sync.mockRestore();
});

test('a long file is written anew when what it still holds fits beside it with room to spare', async () => {
  const path = join(mkdtempSync(join(home, 'long-')), 'data.jsonl');
  appendFileSync(path, `[["texts","a","long","${'x'.repeat(3_000_000)}"]]\n[["texts","a","long"]]\n`);
  const room = vi.spyOn(promises, 'statfs');
  const lengthWith = async (megabytes: number) => {
    room.mockResolvedValue({ bavail: megabytes, bsize: 1024 * 1024 } as StatsFs);
    syncBuiltinESMExports();
    const store = createStore(openJournal(path));
    await store.keep(async () => store.table('texts').set('a', 'short', 'kept'));
    await store.close();
    return statSync(path).size;
  };
  expect(await lengthWith(0.5)).toBeGreaterThan(3_000_000);
  expect(await lengthWith(2)).toBeLessThan(1000);
  room.mockRestore();
  syncBuiltinESMExports();
});

test('without room for a second file, the first one goes on', async () => {
  const path = join(mkdtempSync(join(home, 'full-')), 'data.jsonl');
  const store = createStore(openJournal(path));
  const table = store.table<number>('numbers');
  // No file can be written where a folder is.
  mkdirSync(`${path}.new`);
  await store.keep(async () => table.set('a', 'one', 1));
  await store.keep(async () => table.set('a', 'two', 2));
  await store.close();
  expect([...createStore(openJournal(path)).table('numbers').of('a').keys()]).toEqual(['one', 'two']);
});

test('what the disk takes only the beginning of is refused and taken back, and smaller things are kept', () => {
  const folder = mkdtempSync(join(home, 'short-'));
  const path = join(folder, 'data.jsonl');
  const kept = '[["texts","a","small","kept"]]\n';
  appendFileSync(path, kept);
  const script = `
    import { openJournal } from './backend/store/journal.ts';
    import { createStore } from './backend/store/store.ts';
    const store = createStore(openJournal(process.argv[1]));
    const texts = store.table('texts');
    const outcomes = await Promise.allSettled([
      store.keep(async () => texts.set('a', 'large', 'x'.repeat(3_000_000))),
      store.keep(async () => texts.get('a', 'small')),
    ]);
    console.log(...outcomes.map(({ reason }) => reason?.code), ...texts.of('a').keys());
    await store.keep(async () => texts.set('a', 'next', 'kept'));`;
  const node = [process.execPath, '--import', 'tsx', '--input-type=module', '-e', script, path];
  // No file of that process may grow beyond a megabyte or two.
  const { stdout } = spawnSync('sh', ['-c', 'ulimit -f 2000 && exec "$@"', 'sh', ...node], { encoding: 'utf8' });
  expect(stdout.trim()).toBe('EFBIG undefined small');
  expect(readFileSync(path, 'utf8')).toBe(`${kept}[["texts","a","next","kept"]]\n`);
  expect(readdirSync(folder)).toEqual(['data.jsonl']);
});

test('a record too deep to be written is refused, and the writes after it go on', async () => {
  const path = join(mkdtempSync(join(home, 'deep-')), 'data.jsonl');
  const store = createStore(openJournal(path));
  const table = store.table<unknown>('values');
  expect(() => table.set('a', 'deep', JSON.parse('['.repeat(20_000) + ']'.repeat(20_000)))).toThrow('nested');
  table.set('a', 'plain', { list: [1] });
  await store.close();
  expect([...createStore(openJournal(path)).table('values').of('a')]).toEqual([['plain', { list: [1] }]]);
});
