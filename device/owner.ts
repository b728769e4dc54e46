import { readFile } from 'node:fs/promises';
import type { Socket } from 'node:net';

/** Where Linux keeps the user of a login, whoever they have become since. */
const LOGIN = '/proc/self/loginuid';
const NOBODY = 4_294_967_295;

/**
 * Root, whoever runs this process, and who that was before they became root: their browser still runs as them. Nobody
 * has logged in to start a service or a container. Whose that is can't be told, so it has no owners.
 */
async function findOwners(): Promise<number[]> {
  const login = Number(await readFile(LOGIN, 'latin1').catch(() => NOBODY));
  const starters = [login, Number(process.env.SUDO_UID) || NOBODY].filter((user) => user !== NOBODY);
  return starters.length > 0 ? [0, process.getuid?.() ?? 0, ...starters] : [];
}

const port = (value: number) => value.toString(16).toUpperCase().padStart(4, '0');

/** The user whose process holds the other end of a connection over loopback, where the system tells. */
async function userBehind({ remotePort, localPort }: Socket): Promise<number | undefined> {
  if (!remotePort || !localPort) return undefined;
  // "  12: 0100007F:9C40 0100007F:1004 01 00000000:00000000 00:00000000 00000000  1000 ..."
  const line = new RegExp(
    `^ *\\d+: [0F]*0100007F:${port(remotePort)} [0F]*0100007F:${port(localPort)}(?: \\S+){4} +(\\d+)`,
    'm',
  );
  for (const table of ['/proc/net/tcp', '/proc/net/tcp6']) {
    const user = line.exec(await readFile(table, 'latin1').catch(() => ''))?.[1];
    if (user !== undefined) return Number(user);
  }
  return undefined;
}

/** Whether a connection is another user's of this computer. They must not reach what the owner reaches. */
export async function isOfAnotherUser(socket: Socket): Promise<boolean> {
  const user = await userBehind(socket);
  const owners = await findOwners();
  return user !== undefined && owners.length > 0 && !owners.includes(user);
}
