import { createHash } from 'node:crypto';
import { lstatSync, mkdirSync, realpathSync, rmSync, statSync } from 'node:fs';
import { connect, createServer, type Socket } from 'node:net';
import { join } from 'node:path';

export interface LockOwner {
  /** Tells other processes the owner's address. With `stays`, the owner refuses to release the lock when they ask. */
  publishAddress(address: string, stays?: boolean): void;
  /** Resolves when another process asks for the lock. The owner should then release it. */
  wanted: Promise<void>;
  /** Releases the lock, as the end of the process does. */
  leave(): void;
}

interface Other {
  address: string;
  /** Resolves when the owner has released the lock. */
  gone: Promise<void>;
  /** Asks the owner to release the lock. Resolves to whether it did. Owners of an earlier version never reply. */
  want(): Promise<boolean>;
}

/** Operating systems truncate longer socket paths, so that different folders could share a socket. */
const MAX_PATH_BYTES = 100;

/**
 * Makes this process the only one that uses a folder's data, since Kinzo may be started twice on one computer. If
 * another process owns the data already, returns that one's address.
 */
export async function acquireLock(folder: string, what: string): Promise<LockOwner | Other> {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  if (process.platform === 'win32') {
    const pipe = pipeFor(folder, what);
    return (await ask(pipe)) ?? (await listen(pipe)) ?? acquireLock(folder, what);
  }
  // The real path, so that processes that use different links to the folder get the same socket.
  const path = join(realpathSync.native(folder), `${what}.sock`);
  if (Buffer.byteLength(path) <= MAX_PATH_BYTES) {
    try {
      return await acquireAt(path);
    } catch {
      // Uses a path elsewhere, since not every file system supports sockets.
    }
  }
  return acquireAt(pathElsewhere(folder, what));
}

/** A name for the folder's lock, the same for every path that leads to the folder. */
const nameOf = (folder: string) => createHash('sha256').update(realpathSync.native(folder)).digest('hex').slice(0, 32);

/** Windows has no socket files, but named pipes, which end with their process. */
export const pipeFor = (folder: string, what: string) => `\\\\.\\pipe\\kinzo-${nameOf(folder)}-${what}`;

/** A socket path in another folder, to which only this user can write. The same for all processes of the user. */
function pathElsewhere(folder: string, what: string): string {
  const user = process.getuid?.();
  const lockFolder = `/tmp/kinzo-${user}`;
  mkdirSync(lockFolder, { recursive: true, mode: 0o700 });
  const { uid, mode } = lstatSync(lockFolder);
  if (uid !== user || (mode & 0o077) !== 0) throw new Error(`${lockFolder} belongs to somebody else`);
  return join(lockFolder, `${nameOf(folder)}-${what}.sock`);
}

async function acquireAt(path: string): Promise<LockOwner | Other> {
  for (;;) {
    const owner = await listen(path);
    if (owner) return owner;
    const madeAt = timeOfFile(path);
    const other = await ask(path);
    if (other) return other;
    // The socket was left behind by a killed process, unless a third process has just replaced it with its own.
    if (timeOfFile(path) === madeAt) rmSync(path, { force: true });
  }
}

const timeOfFile = (path: string) => statSync(path, { throwIfNoEntry: false })?.ctimeMs;

/** Returns null if the path is taken. */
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
        publishAddress(own, stays = false) {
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
