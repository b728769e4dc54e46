import { once } from 'node:events';
import { connect, createServer, type Socket } from 'node:net';

/** Forwards a local port to another. Returns a function that stops it, or null if the port is taken. */
export async function forwardPort(from: number, to: number): Promise<(() => void) | null> {
  const server = createServer((near) => {
    const far = connect(to, '127.0.0.1');
    const end = (socket: Socket) => () => socket.destroy();
    near.on('error', end(far)).on('close', end(far)).pipe(far);
    far.on('error', end(near)).on('close', end(near)).pipe(near);
  });
  return once(server.listen(from, '127.0.0.1'), 'listening').then(
    () => () => void server.close(),
    () => null,
  );
}
