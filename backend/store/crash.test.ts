import { constants } from 'node:buffer';
import { type ChildProcess, spawn, spawnSync } from 'node:child_process';
import {
  appendFileSync,
  chmodSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import Libsql from 'libsql';
import { afterAll, expect, test } from 'vitest';
import { backendClient } from '../../tests/backend';
import { openDatabase } from './database';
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

test('after a kill during a thousand writes, every acknowledged write is still there', async () => {
  const first = await startBackend();
  const phone = await first.client.createAccount({ confirmed: false });
  const { profileId, email, password } = phone;
  const acknowledged: string[] = [];
  const write = async (number: number) => {
    const imdbId = `tt${number}`;
    const at = new Date().toISOString();
    const library = [{ imdbId, type: 'movie', title: imdbId, addedAt: at, updatedAt: at }];
    await phone.request('POST', '/sync/library', { profileId, library });
    if (acknowledged.push(imdbId) === 400) first.child.kill('SIGKILL');
  };
  // Each writer waits for its response. If all writes were sent at once, all could be acknowledged before the kill.
  const writer = async (from: number) => {
    for (let number = from; number < from + 20; number++) await write(number);
  };
  await Promise.allSettled(Array.from({ length: 50 }, (_, index) => writer(index * 20)));
  expect(acknowledged.length).toBeGreaterThanOrEqual(400);
  expect(acknowledged.length).toBeLessThan(1000);

  const second = await startBackend();
  const again = await second.client.signIn(email, password);
  const { data } = await again.request('GET', `/sync/snapshot?profileId=${profileId}`);
  const kept = new Set(data.library.map(({ imdbId }: { imdbId: string }) => imdbId));
  expect(acknowledged.filter((imdbId) => !kept.has(imdbId))).toEqual([]);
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

test('a backend with little memory survives requests with endless different email addresses', async () => {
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

/** A new data folder, with the journal of an earlier version if given. */
function createFolder(journal?: string) {
  const folder = mkdtempSync(join(home, 'data-'));
  const paths: [string, string] = [join(folder, 'accounts.db'), join(folder, 'accounts.jsonl')];
  if (journal !== undefined) writeFileSync(paths[1], journal);
  const holds = (text: string) => readdirSync(folder).some((name) => readFileSync(join(folder, name)).includes(text));
  return { folder, paths, holds, open: async () => createStore(await openDatabase(...paths)) };
}

function runScript(script: string, paths: string[], shell: string[] = []) {
  const [program = '', ...rest] = [...shell, process.execPath, '--import', 'tsx', '--input-type=module', '-e', script];
  return spawnSync(program, [...rest, ...paths], { encoding: 'utf8' });
}

test.each([
  ['a crash cut short', '[["numbers","a","two",3],["numbers","a","thr'],
  ['a power failure left blank', `thr${'\0'.repeat(40)}\n`],
])('the journal of an earlier version is imported, except for a write that %s', async (_what, left) => {
  const { folder, open } = createFolder(`[["numbers","a","one",1],["numbers","a","z",2],["numbers","b","gone",3]]
[["numbers","a","one"],["numbers","a","b",4],["","b",null]]
${left}`);
  appendFileSync(join(folder, 'accounts.jsonl.new'), left);
  for (const _start of ['first', 'second']) {
    const store = await open();
    expect([...store.table('numbers').of('a')]).toEqual([
      ['z', 2],
      ['b', 4],
    ]);
    expect(store.table('numbers').of('b').size).toBe(0);
    expect(readdirSync(folder).filter((name) => name.includes('jsonl'))).toEqual([]);
    await store.close();
  }
});

test.each([
  ['while it reads the journal', 'readSync', 2],
  ['before the journal is gone', 'rmSync', 0],
])('an import that is killed %s starts again', async (_when, call, allowedCalls) => {
  const lines = Array.from({ length: 3000 }, (_, index) => `[["texts","a","${index}","${'x'.repeat(1000)}"]]\n`);
  const { paths, open } = createFolder(lines.join(''));
  const script = `
    import fs from 'node:fs';
    import { syncBuiltinESMExports } from 'node:module';
    const { ${call} } = fs;
    let left = ${allowedCalls};
    fs.${call} = (...given) => (left-- > 0 ? ${call}(...given) : process.kill(process.pid, 'SIGKILL'));
    syncBuiltinESMExports();
    const { openDatabase } = await import('./backend/store/database.ts');
    await openDatabase(...process.argv.slice(1));`;
  expect(runScript(script, paths).signal).toBe('SIGKILL');
  const store = await open();
  expect([...store.table('texts').of('a').keys()]).toEqual(lines.map((_, index) => String(index)));
  await store.close();
});

test('a journal longer than the maximum string length is read', async () => {
  const written = { name: 'é'.repeat(1_500_000) };
  const { paths, open } = createFolder(
    ['one', 'two'].map((id) => `${JSON.stringify([['texts', 'a', id, written]])}\n`).join(''),
  );
  truncateSync(paths[1], constants.MAX_STRING_LENGTH + 1);
  const store = await open();
  expect([...store.table('texts').of('a')]).toEqual([
    ['one', written],
    ['two', written],
  ]);
  await store.close();
});

test("a deleted account's data is erased from the disk, or at the next write if another program was reading", async () => {
  const journal = '[["texts","first","name","Anna"],["texts","second","name","Benjamin"]]\n';
  const { paths, holds, open } = createFolder(journal);
  const store = await open();
  expect(readFileSync(`${paths[1]}.old`, 'utf8')).toBe(journal);
  await store.keep(async () => store.forget('first'));
  expect([holds('Anna'), holds('Benjamin')]).toEqual([false, true]);

  const reader = new Libsql(paths[0]);
  reader.exec('begin');
  expect(reader.prepare('select record from records').all()).toHaveLength(1);
  await store.keep(async () => store.forget('second'));
  reader.exec('commit');
  reader.close();
  await store.keep(async () => store.table<string>('texts').set('third', 'name', 'Carla'));
  expect([holds('Benjamin'), holds('Carla')]).toEqual([false, true]);
  await store.close();
});

test('only its owner can read a database, whatever permissions a backup had', async () => {
  const { folder, paths, open } = createFolder();
  await (await open()).close();
  writeFileSync(`${paths[0]}-wal`, '');
  for (const name of readdirSync(folder)) chmodSync(join(folder, name), 0o644);
  const store = await open();
  expect(readdirSync(folder).filter((name) => statSync(join(folder, name)).mode & 0o077)).toEqual([]);
  await store.close();
});

test('closing the store leaves one compact file', async () => {
  const { folder, paths, open } = createFolder();
  const store = await open();
  const table = store.table<string>('texts');
  await store.keep(async () => table.set('a', 'long', 'x'.repeat(3_000_000)));
  await store.keep(async () => table.set('a', 'long', 'short'));
  await store.close();
  expect(readdirSync(folder)).toEqual(['accounts.db']);
  expect(statSync(paths[0]).size).toBeLessThan(100_000);
  const again = await open();
  expect(again.table('texts').get('a', 'long')).toBe('short');
  await again.close();
});

test('on a full disk, a write that does not fit fails and is rolled back, and smaller ones succeed', async () => {
  const { paths, open } = createFolder();
  const script = `
    import { openDatabase } from './backend/store/database.ts';
    import { createStore } from './backend/store/store.ts';
    const store = createStore(await openDatabase(...process.argv.slice(1)));
    const texts = store.table('texts');
    await store.keep(async () => texts.set('a', 'small', 'kept'));
    const outcomes = await Promise.allSettled([
      store.keep(async () => texts.set('a', 'large', 'x'.repeat(3_000_000))),
      store.keep(async () => texts.get('a', 'small')),
    ]);
    console.log(...outcomes.map(({ reason }) => reason?.code), ...texts.of('a').keys());
    await store.keep(async () => texts.set('a', 'next', 'kept'));`;
  // Limits each file that the script writes to one or two megabytes, depending on the shell.
  const { stdout } = runScript(script, paths, ['sh', '-c', 'ulimit -f 2000 && exec "$@"', 'sh']);
  expect(stdout.trim()).toMatch(/^SQLITE_\S+ undefined small$/);
  const store = await open();
  expect([...store.table('texts').of('a').keys()]).toEqual(['small', 'next']);
  await store.close();
});

test('when the disk fills up, writes to the shared database fail, and the next start opens it unshared', () => {
  const { folder, paths } = createFolder('[["texts","a","old","kept"]]\n');
  const script = `
    import { promises } from 'node:fs';
    import { syncBuiltinESMExports } from 'node:module';
    import { openDatabase } from './backend/store/database.ts';
    import { createStore } from './backend/store/store.ts';
    const [path, journal, wasFull] = process.argv.slice(1);
    const fillUp = () => {
      promises.statfs = async () => ({ blocks: 1_000_000, bavail: 100, bsize: 4096 });
      syncBuiltinESMExports();
    };
    if (wasFull) fillUp();
    const store = createStore(await openDatabase(path, journal));
    fillUp();
    const texts = store.table('texts');
    const outcome = await store.keep(async () => texts.set('a', 'new', 'kept')).catch(({ code }) => code);
    console.log(outcome, ...texts.of('a').keys());`;
  expect(runScript(script, paths).stdout.trim()).toBe('ENOSPC old');
  expect(runScript(script, [...paths, 'full']).stdout.trim()).toBe('undefined old new');
  expect(readdirSync(folder)).not.toContain('accounts.db-shm');
});

test('after a crash, the store can be read although the disk quota is used up', () => {
  const { paths } = createFolder('[["texts","a","old","kept"]]\n');
  const script = `
    import { openDatabase } from './backend/store/database.ts';
    import { createStore } from './backend/store/store.ts';
    const store = createStore(await openDatabase(...process.argv.slice(1)));
    const texts = store.table('texts');
    console.log(...texts.of('a').keys());
    await store.keep(async () => texts.set('a', 'new', 'kept')).catch(() => {});
    process.exit();`;
  expect(runScript(script, paths).stdout.trim()).toBe('old');
  // With a file size limit of 0, the script can't write, although the disk has room.
  const withoutRoom = ['sh', '-c', 'ulimit -f 0 && exec "$@"', 'sh'];
  expect(runScript(script, paths, withoutRoom).stdout.trim()).toBe('old new');
});

test('a failed start prints which file is damaged, or that the database driver does not load', async () => {
  const broken = createFolder();
  const store = await broken.open();
  await store.keep(async () => {
    for (let id = 0; id < 1000; id++) store.table('numbers').set('a', `${id}`, id);
  });
  await store.close();
  const bytes = readFileSync(broken.paths[0]);
  writeFileSync(broken.paths[0], bytes.fill(0xff, 5 * 4096, 6 * 4096));

  const sentenceOf = (folder: string, env = {}) => {
    const options = { env: { ...process.env, KINZO_HOME: folder, KINZO_PORT: '0', KINZO_TEST: '', ...env } };
    const { status, stderr } = spawnSync(process.execPath, ['--import', 'tsx', 'backend/main.ts'], options);
    return [status, String(stderr).trim().replaceAll(folder, '')];
  };
  expect(sentenceOf(broken.folder)).toEqual([1, expect.stringMatching(/^\/accounts\.db is damaged\. .*$/)]);
  expect(sentenceOf(createFolder('[]\n[[\n[]\n').folder)).toEqual([
    1,
    expect.stringMatching(/^Line 2 of \/accounts\.jsonl is damaged\. .*$/),
  ]);
  // Makes the package look for its native module where there is none.
  expect(sentenceOf(createFolder().folder, { LIBSQL_JS_DEV: '1' })).toEqual([
    1,
    expect.stringMatching(/^The package libsql, .* does not load .*$/),
  ]);
});

test('any string survives a restart, and a record that is nested too deeply is rejected without affecting others', async () => {
  const { open } = createFolder();
  const store = await open();
  const table = store.table<unknown>('values');
  expect(() => table.set('a', 'deep', JSON.parse('['.repeat(20_000) + ']'.repeat(20_000)))).toThrow('nested');
  const odd = ['zero\0one', 'zero\0two', 'half \ud83d', 'half \ud83e', 'quote"\\', 'Ä 😀', ''];
  for (const text of odd) table.set('a', text, { list: [text] });
  await store.close();
  const again = await open();
  expect([...again.table('values').of('a')]).toEqual(odd.map((text) => [text, { list: [text] }]));
  await again.close();
});
