import { afterAll, expect, test, vi } from 'vitest';
import { startTestCompanion } from '../../../device/testCompanion';
import { deviceFiles } from '../storage/files';
import { type DownloadTask, downloadEngine } from './downloads';

const { ask, startHost, stop } = await startTestCompanion();
afterAll(stop);
let isAway = false;
vi.mock('#/platform/launch', () => ({
  async fetchCompanion(path: string, init: RequestInit) {
    if (isAway) throw new TypeError('Failed to fetch');
    return { response: await ask(path, init), done: () => {} };
  },
}));
const SETTINGS = { progressEveryMs: 100, logging: false, notifications: null };
downloadEngine.configure(SETTINGS);

const FILE = Buffer.alloc(200_000, 'film');

/** A host that sends half of the file, and the other half on a range request. */
const startHalfHost = () =>
  startHost((request, response) => {
    const start = request.headers.range ? FILE.length / 2 : 0;
    const range = { 'content-range': `bytes ${start}-${FILE.length - 1}/${FILE.length}` };
    response.writeHead(start ? 206 : 200, { 'content-length': FILE.length - start, ...(start && range) });
    response.write(FILE.subarray(start, start + FILE.length / 2));
  });

function listenTo(task: DownloadTask, onBegin = (_task: DownloadTask) => {}): string[] {
  const events: string[] = [];
  task.attach({
    begin(bytes) {
      events.push(`begin ${bytes}`);
      onBegin(task);
    },
    offline: (isOffline) => events.push(`offline ${isOffline}`),
    progress: (received, total) => events.push(`progress ${received}/${total}`),
    done: (location) => events.push(`done ${location}`),
    error: (text, code) => events.push(`error ${text} ${code}`),
  });
  return events;
}

function createTask(id: string, url: string, onBegin?: (task: DownloadTask) => void, engine = downloadEngine) {
  const options = { id, url, path: `${engine.documentsFolder}/${id}.mp4`, metadata: {} };
  const group = { allowMetered: true, allowRoaming: true, groupId: id, groupName: id };
  const task = engine.createTask({ ...options, ...group });
  return { task, received: listenTo(task, onBegin) };
}

const states = async () => (await downloadEngine.listTasks()).map(({ id, state }) => `${id} ${state}`);

test('a download reports all its events, and resumes where it was paused', async () => {
  const { task, received } = createTask('paused', await startHalfHost());
  task.start();
  await expect.poll(() => received.at(-1)).toBe('progress 100000/200000');
  const half = [...received];
  task.pause();
  await expect.poll(states).toEqual(['paused PAUSED']);
  expect([received, task.state]).toEqual([half, 'PAUSED']);
  task.resume();
  await expect.poll(() => received.at(-1)).toBe(`done ${downloadEngine.documentsFolder}/paused.mp4`);
  expect(received.filter((word) => !word.startsWith('progress'))).toEqual([
    'begin 200000',
    `done ${downloadEngine.documentsFolder}/paused.mp4`,
  ]);
  downloadEngine.handBack('paused');
  await expect.poll(states).toEqual([]);
});

test('a held download starts when a later run of the app resumes it', async () => {
  const { task, received } = createTask('held', await startHalfHost());
  task.hold();
  await expect.poll(states).toEqual(['held PAUSED']);
  const [listed] = await downloadEngine.listTasks();
  const since = listenTo(listed!);
  listed!.resume();
  await expect.poll(() => since.at(-1)).toBe('progress 100000/200000');
  expect(received).toEqual([]);
  listed!.stop();
  await expect.poll(states).toEqual([]);
});

test('a download stopped in its begin event reports no more, and does not stop a new one with its id', async () => {
  const url = await startHalfHost();
  const first = createTask('twice', url, (task) => task.stop());
  first.task.start();
  await expect.poll(() => first.received).toEqual(['begin 200000']);
  const second = createTask('twice', url);
  second.task.start();
  await expect.poll(() => second.received.at(-1)).toBe('progress 100000/200000');
  expect([first.received.length, first.task.state, await states()]).toEqual([1, 'STOPPED', ['twice RUNNING']]);
  second.task.stop();
  await expect.poll(states).toEqual([]);
});

test('a download waits until the user has logged in to the network', async () => {
  let wantsLogin = true;
  const url = await startHost((request, response) => {
    if (wantsLogin) response.end('<html>Welcome to our Wi-Fi');
    else response.end(request.url === '/check' ? '{}' : FILE);
  });
  downloadEngine.configure({ ...SETTINGS, networkCheck: `${url}/check` });
  const { task, received } = createTask('hotel', `${url}/film.mp4`);
  task.start();
  await expect.poll(() => received).toEqual(['offline true']);
  wantsLogin = false;
  const done = `done ${downloadEngine.documentsFolder}/hotel.mp4`;
  await expect.poll(() => received.at(-1)).toBe(done);
  expect(received.slice(0, 3)).toEqual(['offline true', 'begin 200000', 'offline false']);
  downloadEngine.handBack('hotel');
});

test('a notification names a finished download only if it may', async () => {
  const shown: string[] = [];
  class TestNotification {
    static permission = 'granted';
    constructor(title: string, { body }: { body: string }) {
      shown.push(`${title}: ${body}`);
    }
  }
  vi.stubGlobal('Notification', TestNotification);
  vi.stubGlobal('document', { hidden: true });
  const texts = { grouped: true, title: 'Kinzo', preparing: '', transferring: '', paused: '', finished: 'Saved' };
  const mayName = ({ groupName }: Record<string, string>) => groupName === 'own';
  const notifications = { ...texts, groupTitle: '', groupSummary: () => '', mayName };
  downloadEngine.configure({ ...SETTINGS, notifications });
  const url = await startHost((_request, response) => response.end(FILE));
  for (const id of ['own', 'others']) {
    const { task, received } = createTask(id, url);
    task.start();
    await expect.poll(() => received.at(-1)).toContain('done');
    downloadEngine.handBack(id);
  }
  expect(shown).toEqual(['own: Saved', 'Kinzo: Saved']);
  vi.unstubAllGlobals();
  downloadEngine.configure(SETTINGS);
});

test('a failure reports its code', async () => {
  const { task, received } = createTask('gone', await startHost((_request, response) => response.writeHead(404).end()));
  task.start();
  await expect.poll(() => received).toEqual(['error HTTP 404 404']);
  downloadEngine.handBack('gone');
});

test('two browsers that download the same film have a file each', async () => {
  vi.resetModules();
  const { downloadEngine: other } = await import('./downloads');
  other.configure(SETTINGS);
  const half = createTask('film', await startHalfHost());
  half.task.start();
  await expect.poll(() => half.received.at(-1)).toBe('progress 100000/200000');

  const whole = createTask('film', await startHost((_request, response) => response.end(FILE)), undefined, other);
  whole.task.start();
  const file = `${other.documentsFolder}/film.mp4`;
  await expect.poll(() => whole.received.at(-1)).toBe(`done ${file}`);
  expect([await states(), (await other.listTasks()).map(({ state }) => state)]).toEqual([['film RUNNING'], ['DONE']]);

  half.task.stop();
  await deviceFiles.delete(`${downloadEngine.documentsFolder}/film.mp4`);
  expect([await states(), await deviceFiles.exists(file)]).toEqual([[], true]);
});

test('a film deleted while the companion is offline is removed when it is back', async () => {
  const film = `${downloadEngine.documentsFolder}/deleted.mp4`;
  await deviceFiles.writeText(film, 'film');
  isAway = true;
  const deleted = deviceFiles.delete(film);
  isAway = false;
  await deleted;
  expect(await deviceFiles.exists(film)).toBe(false);
});

test('a download waits for a companion that is offline', async () => {
  const { task, received } = createTask('kept', await startHalfHost());
  task.start();
  await expect.poll(() => received.at(-1)).toBe('progress 100000/200000');
  const [listed] = await downloadEngine.listTasks();
  isAway = true;
  const since = listenTo(listed!);
  await expect.poll(() => since.at(-1)).toBe('offline true');
  isAway = false;
  await expect.poll(() => since.at(-1)).toBe('offline false');
  listed!.stop();
  await expect.poll(states).toEqual([]);
});
