import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { openDataFolder } from '../server/dataFolder';
import { acquireLock } from '../server/dataLock';
import { forwardPort } from '../server/forwardPort';
import { notifyReady, portSetting, serve } from '../server/serve';
import { createBackend } from './backend';
import { escapeConsole } from './escapeConsole';
import { openDatabase } from './store/database';
import { guardOwnership } from './store/ownershipGuard';
import { UnusableDataError } from './store/unusableDataError';

escapeConsole();
const isTest = process.env.KINZO_TEST === '1';
const inMemory = (isTest && !process.argv.includes('--keep')) || process.argv.includes('--memory');
/** If set, other computers reach this backend through a proxy that forwards to its port. */
const publicUrl = process.env.KINZO_PUBLIC_URL || undefined;
const home = openDataFolder();

let stop = async () => {};
let announced = '';

function announceOnce(address: string, isShared = false) {
  if (announced) return;
  announced = address;
  notifyReady({ address, isShared }, () => stop());
}

function giveUp(error: unknown): never {
  console.error(error instanceof UnusableDataError ? error.message : error);
  process.exit(1);
}

/** Kills the process, since an orderly shutdown would still write to the accounts, which another computer now uses. */
function leaveToOther(): never {
  console.error(`Another computer has opened the accounts in ${home}. They are its own now, and this Kinzo ends.`);
  process.kill(process.pid, 'SIGKILL');
  throw new Error('Ended');
}

async function openAccounts() {
  const guard = guardOwnership(home, leaveToOther);
  return guard(await openDatabase(join(home, 'accounts.db'), join(home, 'accounts.jsonl')));
}

async function run(port: number): Promise<string> {
  const backend = createBackend({
    ...(!inMemory && { database: await openAccounts(), screenshotsFolder: join(home, 'feedback') }),
    samplesUrl: process.env.SAMPLES_URL,
    publicUrl,
    withTestControls: isTest,
    // Kinzo sends no mail, so its user reads the code on the console.
    sendMail: ({ to, code }) => console.log(`The code for ${to} is ${code}`),
  });
  const { server, address } = await serve(backend.app, port, publicUrl !== undefined).catch((error) =>
    giveUp(`Port ${port}, to which the proxy leads, can't be used (${error.code}). KINZO_PORT names another.`),
  );
  backend.attachSockets(server);
  stop = async () => {
    stop = async () => {};
    server.closeAllConnections();
    await backend.close();
  };
  announceOnce(address);
  return address;
}

/** How long another process may take to save its data and release the lock on the accounts. */
const TIMEOUT_MS = 20_000;
/** Wait after releasing the lock on the accounts, so that the process that asked for it can take it first. */
const HEAD_START_MS = 2000;

/** A backend with a public URL takes the accounts over from any other Kinzo on this computer. */
async function keepForFriends() {
  let claim = await acquireLock(home, 'accounts');
  while ('gone' in claim) {
    const hasLeft = await Promise.race([claim.want(), wait(TIMEOUT_MS, false)]);
    if (!hasLeft) {
      giveUp(
        `Another Kinzo keeps the accounts in ${home}, and answers at ${claim.address}. End it, and start this again.`,
      );
    }
    claim = await acquireLock(home, 'accounts');
  }
  claim.publishAddress(await run(portSetting(4200)).catch(giveUp), true);
}

const portOf = (address: string) => Number(new URL(address).port);

/** The first Kinzo on this computer serves the accounts for all others. When it ends, another one takes over. */
async function keepInTurn() {
  let port = portSetting(4200);
  for (;;) {
    const claim = await acquireLock(home, 'accounts');
    const isOwner = 'wanted' in claim;
    if (isOwner) {
      const address = await run(port).catch(giveUp);
      claim.publishAddress(address);
      port = portOf(address);
    } else {
      console.log(`Another Kinzo keeps the accounts at ${claim.address}; this one uses them too.`);
      announceOnce(claim.address, true);
      port = portOf(claim.address);
    }
    // The app keeps using the address that was announced first, so its port is forwarded.
    const knownPort = portOf(announced);
    const endForwarding = knownPort === port ? null : await forwardPort(knownPort, port);
    await (isOwner ? claim.wanted : claim.gone);
    endForwarding?.();
    if (isOwner) {
      await stop();
      claim.leave();
      await wait(HEAD_START_MS);
    }
  }
}

if (inMemory) await run(portSetting(4200));
else if (publicUrl) await keepForFriends();
else await keepInTurn();
