import { mkdirSync, rmSync, statSync } from 'node:fs';
import { connect, createServer, type Socket } from 'node:net';
import { join } from 'node:path';

export interface Keeper {
  /** To be called once the others can be sent to this address. */
  answersAt(address: string): void;
  /** Leaves the data to the next one. The end of the process does the same. */
  leave(): void;
}

interface Other {
  address: string;
  /** Settles when the keeper is gone. */
  gone: Promise<void>;
}

/** For folders in which nobody can be found. */
const UNSHARED: Keeper = { answersAt: () => {}, leave: () => {} };

/**
 * Only one process may keep the data of a folder, but Kinzo can be started twice on one computer. Whoever comes first is
 * the keeper; the next learns where the keeper answers, and when the keeper ends.
 */
export async function claimData(folder: string, what: string): Promise<Keeper | Other> {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const path = join(folder, `${what}.sock`);
  // The system cuts longer names, and then strangers would meet there.
  if (Buffer.byteLength(path) > 100) return UNSHARED;
  for (;;) {
    const keeper = await listen(path);
    if (keeper) return keeper;
    const madeAt = timeOfFile(path);
    const other = await ask(path);
    if (other) return other;
    // Left behind by a process that was killed, unless a third process was quicker and has just put its own there.
    if (timeOfFile(path) === madeAt) rmSync(path, { force: true });
  }
}

const timeOfFile = (path: string) => statSync(path, { throwIfNoEntry: false })?.ctimeMs;

function listen(path: string): Promise<Keeper | null> {
  return new Promise((resolve) => {
    let address: string | undefined;
    const others = new Set<Socket>();
    const server = createServer((socket) => {
      others.add(socket);
      socket.on('error', () => {}).once('close', () => others.delete(socket));
      if (address) socket.write(address);
    });
    // Not every disk has room for such a meeting place.
    server.once('error', (error: NodeJS.ErrnoException) => resolve(error.code === 'EADDRINUSE' ? null : UNSHARED));
    server.listen(path, () =>
      resolve({
        answersAt(own) {
          address = own;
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
    socket.once('data', (address) => resolve({ address: String(address), gone }));
    socket.on('error', () => resolve(null));
    gone.then(() => resolve(null));
  });
}
