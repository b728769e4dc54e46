import type { Server as HttpServer } from 'node:http';
import { type DefaultEventsMap, Server, type Socket } from 'socket.io';
import type { SessionRef, Sessions } from '../accounts/sessions';
import type { Admission } from '../http/admission';

interface Connected extends SessionRef {
  deviceId: string | null;
}

export type LiveSocket = Socket<DefaultEventsMap, DefaultEventsMap, DefaultEventsMap, Connected>;
export type LiveSockets = ReturnType<typeof createLiveSockets>;

/** The open sockets of the signed-in devices. */
export function createLiveSockets(admits: Admission) {
  let server: Server<DefaultEventsMap, DefaultEventsMap, DefaultEventsMap, Connected> | undefined;

  const socketsOf = (accountId: string) =>
    [...(server?.sockets.sockets.values() ?? [])].filter((socket) => socket.data.accountId === accountId);

  return {
    attach(http: HttpServer, sessions: Sessions, serveParty: (socket: LiveSocket) => void) {
      server = new Server(http, {
        cors: { origin: true },
        // Far more than devices send. What comes with a new socket is kept as long as the socket.
        maxHttpBufferSize: 64 * 1024,
        // A device that dies without a word counts as there for up to the sum of both, and a party waits for it so long.
        pingInterval: 10_000,
        pingTimeout: 10_000,
        allowRequest: ({ headers }, decide) => decide(null, admits(headers)),
      });
      server.use(async (socket, next) => {
        const { token, deviceId } = socket.handshake.auth;
        try {
          Object.assign(socket.data, await sessions.check(String(token)), {
            deviceId: typeof deviceId === 'string' ? deviceId : null,
          });
        } catch {
          // A refusal would end the device's attempts for good, though it may only need a fresh token. When the line
          // just drops, it comes back by itself and brings the token it has then.
          socket.conn.close();
          return;
        }
        next();
      });
      // A device's party socket has the same address as its sync socket, which names the device.
      server.on('connection', (socket) => socket.data.deviceId === null && serveParty(socket));
    },

    /** Sends to the account's devices, save the one that the news came from. */
    send(accountId: string, event: string, payload: unknown, { except = null }: { except?: string | null } = {}) {
      for (const socket of socketsOf(accountId)) {
        if (socket.data.deviceId !== null && socket.data.deviceId !== except) socket.emit(event, payload);
      }
    },

    endSession({ accountId, sessionId }: SessionRef) {
      for (const socket of socketsOf(accountId)) if (socket.data.sessionId === sessionId) socket.disconnect(true);
    },

    /** Drops all lines without a word, as a lost network does. */
    drop() {
      for (const socket of server?.sockets.sockets.values() ?? []) socket.conn.close();
    },

    close: () => server?.close(),
  };
}
