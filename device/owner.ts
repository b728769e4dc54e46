import { readFile } from 'node:fs/promises';
import type { Socket } from 'node:net';

/** Contains the user who logged in, even after `sudo`. Linux only. */
const LOGIN_UID_FILE = '/proc/self/loginuid';
const UNSET_UID = 4_294_967_295;

/**
 * IDs of the users who may open the page: root, the user of this process, and whoever started it with `sudo`, since
 * their browser runs under their own ID. Empty for a service or a container, whose owner is unknown.
 */
async function findOwners(): Promise<number[]> {
  const login = Number(await readFile(LOGIN_UID_FILE, 'latin1').catch(() => UNSET_UID));
  const starters = [login, Number(process.env.SUDO_UID) || UNSET_UID].filter((user) => user !== UNSET_UID);
  return starters.length > 0 ? [0, process.getuid?.() ?? 0, ...starters] : [];
}

const port = (value: number) => value.toString(16).toUpperCase().padStart(4, '0');

/** ID of the user at the other end of a loopback connection. Undefined if the system doesn't provide it. */
async function userBehind({ remotePort, localPort }: Socket): Promise<number | undefined> {
  if (!remotePort || !localPort) return undefined;
  // A row in /proc/net/tcp: "  12: 0100007F:9C40 0100007F:1004 01 00000000:00000000 00:00000000 00000000  1000 ..."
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

/** Whether a connection comes from another user of this computer, who must not get the owner's access. */
export async function isFromOtherUser(socket: Socket): Promise<boolean> {
  const user = await userBehind(socket);
  const owners = await findOwners();
  return user !== undefined && owners.length > 0 && !owners.includes(user);
}
