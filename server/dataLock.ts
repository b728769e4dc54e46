import { createHash } from 'node:crypto';
import { lstatSync, mkdirSync, realpathSync, rmSync, statSync } from 'node:fs';
import { connect, createServer, type Socket } from 'node:net';
import { join } from 'node:path';

export interface LockOwner {
  /** To be called once the others can be sent to this address. One that stays leaves its data to nobody who asks. */
  answersAt(address: string, stays?: boolean): void;
  /** Settles when another one asks for the data, for which this one should leave. */
  wanted: Promise<void>;
  /** Leaves the data to the next one. The end of the process does the same. */
  leave(): void;
}

interface Other {
  address: string;
  /** Settles when the owner is gone. */
  gone: Promise<void>;
  /** Asks the owner to leave. Settles with whether it has; one of an earlier version never answers. */
  want(): Promise<boolean>;
}

/** Systems cut longer names of sockets short, and then strangers would meet there. */
const LONGEST_NAME = 100;

/**
 * Only one process may keep the data of a folder, but Kinzo can be started twice on one computer. Whoever comes first is
 * the owner; the next learns where the owner answers, and when the owner ends.
 */
export async function acquireLock(folder: string, what: string): Promise<LockOwner | Other> {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  if (process.platform === 'win32') {
    const pipe = pipeFor(folder, what);
    return (await ask(pipe)) ?? (await listen(pipe)) ?? acquireLock(folder, what);
  }
  // By its real path, since a link to the folder may be short enough where the folder's own path is not.
  const path = join(realpathSync.native(folder), `${what}.sock`);
  if (Buffer.byteLength(path) <= LONGEST_NAME) {
    try {
      return await acquireAt(path);
    } catch {
      // Not every disk takes sockets.
    }
  }
  return acquireAt(pathElsewhere(folder, what));
}

/** Whoever asks for the same folder finds the same name, however the path is written. */
const nameOf = (folder: string) => createHash('sha256').update(realpathSync.native(folder)).digest('hex').slice(0, 32);

/** Windows has no sockets in folders, but pipes in a place of their own, which end with their process. */
export const pipeFor = (folder: string, what: string) => `\\\\.\\pipe\\kinzo-${nameOf(folder)}-${what}`;

/** Every process of this user finds the same name for a folder, in a place that nobody else can write to. */
function pathElsewhere(folder: string, what: string): string {
  const user = process.getuid?.();
  const place = `/tmp/kinzo-${user}`;
  mkdirSync(place, { recursive: true, mode: 0o700 });
  const { uid, mode } = lstatSync(place);
  if (uid !== user || (mode & 0o077) !== 0) throw new Error(`${place} belongs to somebody else`);
  return join(place, `${nameOf(folder)}-${what}.sock`);
}

async function acquireAt(path: string): Promise<LockOwner | Other> {
  for (;;) {
    const owner = await listen(path);
    if (owner) return owner;
    const madeAt = timeOfFile(path);
    const other = await ask(path);
    if (other) return other;
    // Left behind by a process that was killed, unless a third process was quicker and has just put its own there.
    if (timeOfFile(path) === madeAt) rmSync(path, { force: true });
  }
}

const timeOfFile = (path: string) => statSync(path, { throwIfNoEntry: false })?.ctimeMs;

/** Null when somebody has listened there before. */
function listen(path: string): Promise<LockOwner | null> {
  return new Promise((resolve, reject) => {
    let address: string | undefined;
    let isStaying = false;
    let resolveWanted = () => {};
    const wanted = new Promise<void>((settle) => {
      resolveWanted = settle;
    });
    const others = new Set<Socket>();
    const server = createServer((socket) => {
      others.add(socket);
      socket.on('error', () => {}).once('close', () => others.delete(socket));
      socket.once('data', () => (isStaying ? socket.write('stays') : resolveWanted()));
      if (address) socket.write(address);
    });
    server.once('error', (error: NodeJS.ErrnoException) =>
      error.code === 'EADDRINUSE' ? resolve(null) : reject(error),
    );
    server.listen(path, () =>
      resolve({
        wanted,
        answersAt(own, stays = false) {
          address = own;
          isStaying = stays;
          for (const socket of others) socket.write(own);
        },
        leave() {
          server.close();
          for (const socket of others) socket.destroy();
        },
      }),
    );
    server.unref();
  });
}

function ask(path: string): Promise<Other | null> {
  return new Promise((resolve) => {
    const socket = connect(path);
    const gone = new Promise<void>((end) => socket.once('close', () => end()));
    const want = () =>
      new Promise<boolean>((resolve) => {
        socket.once('data', () => resolve(false));
        gone.then(() => resolve(true));
        socket.write('wanted');
      });
    socket.once('data', (address) => resolve({ address: String(address), gone, want }));
    socket.on('error', () => resolve(null));
    gone.then(() => resolve(null));
  });
}
