import { type ChildProcess, spawn } from 'node:child_process';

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
  const child = spawn(process.execPath, ['--import', 'tsx', 'device/main.ts'], {
    env: { ...process.env, ...env },
    stdio: ['ignore', 'inherit', 'pipe', 'ipc'],
  });
  let complaints = '';
  child.stderr?.on('data', (text) => {
    complaints += text;
  });
  const { address } = await new Promise<{ address: string }>((resolve, reject) => {
    child.once('message', resolve as () => void);
    child.once('close', () => reject(new Error(`The companion ended before it was ready: ${complaints}`)));
  });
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
