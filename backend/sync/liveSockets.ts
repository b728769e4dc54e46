import type { Server as HttpServer } from 'node:http';
import { type DefaultEventsMap, Server, type Socket } from 'socket.io';
import type { SessionRef, Sessions } from '../accounts/sessions';
import type { OriginCheck } from '../http/originCheck';
import { MAX_DEVICE_ID_LENGTH } from '../http/signedIn';

interface Connected extends SessionRef {
  deviceId: string | null;
}

export type LiveSocket = Socket<DefaultEventsMap, DefaultEventsMap, DefaultEventsMap, Connected>;
export type LiveSockets = ReturnType<typeof createLiveSockets>;

/** More than a device sends within ten seconds, or leaves unread until the connection times out. */
const MAX_MESSAGES = 2000;
/** Limits the memory that strangers can fill with connections. Friends have far fewer devices. */
const MAX_CONNECTIONS = 5000;

/** Closes a connection that sends too many messages or doesn't read. It could block the backend or fill its memory. */
function limitMessages(connection: LiveSocket['conn']): void {
  let [since, received, unread] = [0, 0, 0];
  connection.on('packet', () => {
    if (Date.now() - since > 10_000) [since, received] = [Date.now(), 0];
    if (++received > MAX_MESSAGES) connection.close(true);
  });
  connection.on('packetCreate', () => {
    // Deferred, since a watch party can't lose a member while it is sending to all of them.
    if (++unread > MAX_MESSAGES) process.nextTick(() => connection.close(true));
  });
  connection.on('drain', () => {
    unread = 0;
  });
}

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
        // Even a connection that never signs in takes up memory, for up to 50 seconds.
        allowRequest: ({ headers }, decide) =>
          decide(null, admits(headers) && server!.engine.clientsCount < MAX_CONNECTIONS),
      });
      server.engine.on('connection', limitMessages);
      server.use(async (socket, next) => {
        const { token, deviceId } = socket.handshake.auth;
        try {
          Object.assign(socket.data, await sessions.check(String(token)), {
            deviceId: typeof deviceId === 'string' ? deviceId.slice(0, MAX_DEVICE_ID_LENGTH) : null,
          });
        } catch {
          // Rejecting the handshake would stop the device from reconnecting, though it may only need a fresh token.
          // After a dropped connection it reconnects, with the token that it has then.
          socket.conn.close();
          // Without a call of `next`, Socket.IO would keep the socket in memory. The closed connection doesn't send the error.
          return next(new Error('The token is not valid'));
        }
        next();
      });
      // Party and sync sockets use the same URL. Only sync sockets have a `deviceId`.
      server.on('connection', (socket) => {
        const { accountId, deviceId } = socket.data;
        if (deviceId === null) serveParty(socket);
        else socket.join([accountId, `device ${deviceId}`]);
      });
    },

    /** Sends to the sync sockets of the account's devices, except the device `except`. All queue the same copy. */
    send(accountId: string, event: string, payload: unknown, { except = null }: { except?: string | null } = {}) {
      server?.to(accountId).except(`device ${except}`).emit(event, payload);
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
