import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import { PassThrough } from 'node:stream';
import { Hono } from 'hono';
import { acquireLock, type LockOwner } from '../../server/dataLock';
import { sendStream } from '../sendStream';
import { downloadedFileRoutes } from './files';
import { watchDisk } from './folder';
import { openTransfers, type Transfers } from './transfers';
import {
  TRANSFER_CODES,
  type TransferCommand,
  type TransferFailure,
  type TransferReport,
  type TransferRequest,
} from './wire';

interface Downloads {
  control: Hono;
  /** Bytes that running downloads still need on the disk of `home`. */
  reservedBytes(): Promise<number>;
  stop(): Promise<void>;
}

const DEFAULT_INTERVAL_MS = 1000;
const NOT_WRITTEN: TransferFailure = { text: 'Could not write the file', code: TRANSFER_CODES.file };

/** HTTP routes for transfers and downloaded files. `home` holds the transfer records, `folder` the files. */
export function createDownloads(home: string, folder: string): Downloads {
  let transfers: Transfers | null = null;
  const isDiskOut = watchDisk(folder, home);
  let owner: LockOwner | null = null;
  let stopped = false;

  /** Two instances writing to one file would corrupt it, so a second one waits until the first has ended. */
  async function takeOver(resolveReady: () => void): Promise<void> {
    let claim = await acquireLock(home, 'downloads');
    while ('gone' in claim) {
      resolveReady();
      await claim.gone;
      claim = await acquireLock(home, 'downloads');
    }
    if (stopped) return claim.leave();
    claim.publishAddress('taken');
    owner = claim;
    transfers = await openTransfers(join(home, 'transfers'), folder, isDiskOut);
    resolveReady();
  }
  const ready = new Promise<void>((resolve, reject) => {
    takeOver(resolve).catch(reject);
  });
  ready.catch((error) => console.warn(`Downloads can not be kept in ${home}:`, error.code ?? error));

  const control = new Hono();
  control.onError((error, context) => {
    console.warn('A download could not be changed:', error);
    return context.json(NOT_WRITTEN, 500);
  });
  const endTransfer = async (path: string) => {
    await ready.catch(() => {});
    await transfers?.deleteFor(path);
  };
  control.route('/files', downloadedFileRoutes(folder, isDiskOut, endTransfer));
  control.use(async (context, next) => {
    const canKeep = await ready.then(
      () => true,
      () => false,
    );
    if (transfers) return next();
    return canKeep ? context.json({ text: 'Another Kinzo keeps the downloads' }, 409) : context.json(NOT_WRITTEN, 500);
  });
  control.post('/list', (context) => context.json(transfers!.reports()));
  control.post('/order', async (context) => {
    await transfers!.request(await context.req.json<TransferRequest>());
    return context.json(null);
  });
  control.post('/command', async (context) => {
    await transfers!.command(await context.req.json<TransferCommand>());
    return context.json(null);
  });
  /** Streams reports as lines of JSON: all transfers first, then state changes at once and progress at intervals. */
  control.post('/reports', async (context) => {
    const { everyMs = DEFAULT_INTERVAL_MS } = await context.req.json<{ everyMs?: number }>();
    const output = new PassThrough();
    const sent = new Map<string, number>();
    const emit = (report: TransferReport) => {
      sent.set(report.id, report.received);
      output.write(`${JSON.stringify(report)}\n`);
    };
    const emitAll = (reports: TransferReport[]) => reports.forEach(emit);
    const { reports, onChange } = transfers!;
    const forget = onChange(emit);
    const clock = setInterval(
      () => emitAll(reports().filter(({ id, state, received }) => state === 'RUNNING' && sent.get(id) !== received)),
      Math.max(100, everyMs),
    );
    output.once('close', () => {
      forget();
      clearInterval(clock);
    });
    emitAll(reports());
    return sendStream(context, output, { 'cache-control': 'no-store' });
  });

  return {
    control,
    async reservedBytes() {
      const bytes = transfers?.reservedBytes() ?? 0;
      if (bytes === 0) return 0;
      // `folder` is missing if its disk was removed.
      const [disk, homeDisk] = await Promise.all([folder, home].map((path) => stat(path).catch(() => null)));
      return disk?.dev === homeDisk?.dev ? bytes : 0;
    },
    async stop() {
      stopped = true;
      await ready.catch(() => {});
      await transfers?.close();
      owner?.leave();
    },
  };
}
