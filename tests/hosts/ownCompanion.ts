import type { ChildProcess } from 'node:child_process';
import { startProcess } from '../../scripts/processes.mjs';

export interface OwnCompanion {
  child: ChildProcess;
  address: string;
  /** Sends a request as the companion's own page would. */
  request(path: string, request?: object): Promise<Response>;
  errorOutput(): string;
}

/** Starts a separate companion, for tests that must not affect the worker's shared one. */
export async function startCompanion(env: Record<string, string>): Promise<OwnCompanion> {
  let errorOutput = '';
  const log = (text: string) => {
    errorOutput += text;
  };
  const { child, ready } = startProcess('device', { env, log });
  const { address } = await ready;
  return {
    child,
    address,
    async request(path, request = {}) {
      const secret = /"device":"([^"]+)"/.exec(await (await fetch(address)).text())?.[1];
      return fetch(`${address}${secret}/${path}`, { method: 'POST', body: JSON.stringify(request) });
    },
    errorOutput: () => errorOutput,
  };
}
