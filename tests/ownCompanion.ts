import { type ChildProcess, spawn } from 'node:child_process';

/** A companion of a journey's own, for what no other journey may notice. */
export async function startCompanion(env: Record<string, string>): Promise<{ child: ChildProcess; address: string }> {
  const child = spawn(process.execPath, ['--import', 'tsx', 'device/main.ts'], {
    env: { ...process.env, ...env },
    stdio: ['ignore', 'inherit', 'inherit', 'ipc'],
  });
  const { address } = await new Promise<{ address: string }>((resolve) => child.once('message', resolve as () => void));
  return { child, address };
}
