import type { ChildProcess } from 'node:child_process';
import { startProcess } from '../../scripts/processes.mjs';

export interface OwnCompanion {
  child: ChildProcess;
  address: string;
  /** Asks as its page would. */
  ask(path: string, request?: object): Promise<Response>;
  /** What it has written to its error output until now. */
  complaints(): string;
}

/** A companion of a test's own, for what no other test may notice. */
export async function startCompanion(env: Record<string, string>): Promise<OwnCompanion> {
  let complaints = '';
  const log = (text: string) => {
    complaints += text;
  };
  const { child, ready } = startProcess('device', { env, log });
  const { address } = await ready;
  return {
    child,
    address,
    async ask(path, request = {}) {
      const secret = /"device":"([^"]+)"/.exec(await (await fetch(address)).text())?.[1];
      return fetch(`${address}${secret}/${path}`, { method: 'POST', body: JSON.stringify(request) });
    },
    complaints: () => complaints,
  };
}
