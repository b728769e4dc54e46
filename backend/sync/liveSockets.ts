import type { Server as HttpServer } from 'node:http';
import { type DefaultEventsMap, Server, type Socket } from 'socket.io';
import type { SessionRef, Sessions } from '../accounts/sessions';
import type { OriginCheck } from '../http/originCheck';

interface Connected extends SessionRef {
  deviceId: string | null;
}

export type LiveSocket = Socket<DefaultEventsMap, DefaultEventsMap, DefaultEventsMap, Connected>;
export type LiveSockets = ReturnType<typeof createLiveSockets>;

export function createLiveSockets(admits: OriginCheck) {
  let server: Server<DefaultEventsMap, DefaultEventsMap, DefaultEventsMap, Connected> | undefined;

  const socketsOf = (accountId: string) =>
    [...(server?.sockets.sockets.values() ?? [])].filter((socket) => socket.data.accountId === accountId);

  return {
    attach(http: HttpServer, sessions: Sessions, serveParty: (socket: LiveSocket) => void) {
      server = new Server(http, {
        cors: { origin: true },
        // The limit is low, since data that is sent on connecting stays in memory. Devices send far less.
        maxHttpBufferSize: 64 * 1024,
        // A silent disconnect is detected after at most the sum of both. Watch parties wait for the device until then.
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
          // Rejecting the handshake would stop the device from reconnecting, though it may only need a fresh token.
          // After a dropped connection it reconnects, with the token that it has then.
          socket.conn.close();
          return;
        }
        next();
      });
      // Party and sync sockets use the same URL. Only sync sockets have a `deviceId`.
      server.on('connection', (socket) => socket.data.deviceId === null && serveParty(socket));
    },

    /** Sends to the sync sockets of the account's devices, except the device `except`. */
    send(accountId: string, event: string, payload: unknown, { except = null }: { except?: string | null } = {}) {
      for (const socket of socketsOf(accountId)) {
        if (socket.data.deviceId !== null && socket.data.deviceId !== except) socket.emit(event, payload);
      }
    },

    endSession({ accountId, sessionId }: SessionRef) {
      for (const socket of socketsOf(accountId)) if (socket.data.sessionId === sessionId) socket.disconnect(true);
    },

    /** Closes all connections abruptly, as a network failure does. */
    drop() {
      for (const socket of server?.sockets.sockets.values() ?? []) socket.conn.close();
    },

    close: () => server?.close(),
  };
}
