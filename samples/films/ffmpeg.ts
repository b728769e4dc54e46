/*
 * Runs ffmpeg in a child process and returns the path of the finished file. Each run writes under
 * a temporary name, which stays in the shared map `running` until the process ends. `killFfmpeg`
 * goes through that map to stop the runs still under way and delete what they have written so far.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { rmSync } from 'node:fs';
import { rename, rm } from 'node:fs/promises';
import { constants, setPriority } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { findProgram } from '../../server/findProgram.mjs';

export class FfmpegMissingError extends Error {
  constructor() {
    super('The sample films are made with ffmpeg, which was not found. Install it, or name it in the setting FFMPEG.');
  }
}

/** Running ffmpeg processes, with their unfinished files. */
const running = new Map<ChildProcess, string>();

/**
 * Entirely synchronous, so it can also finish inside an exit handler, where promises no longer
 * run.
 */
export function killFfmpeg(): void {
  for (const [child, unfinished] of running) {
    child.kill('SIGKILL');
    rmSync(unfinished, { force: true });
  }
}

interface Work {
  /** Data for ffmpeg's standard input. */
  input?: Uint8Array;
  /** Whether to run with low priority. */
  isPatient?: boolean;
}

/** Runs ffmpeg. `file` appears only when it is complete. */
export async function encodeFile(file: string, args: string[], { input, isPatient }: Work = {}): Promise<string> {
  const program = findProgram('ffmpeg');
  if (!program) throw new FfmpegMissingError();
  // The extension stays last because ffmpeg picks the container by it. The leading dot hides the
  // file from `forgetOldFilms`, and staying in the same folder lets the rename work without
  // copying.
  const unfinished = join(dirname(file), `.${process.pid}-${Math.random().toString(36).slice(2)}-${basename(file)}`);
  const child = spawn(program, ['-v', 'error', '-y', ...args, unfinished], {
    stdio: [input ? 'pipe' : 'ignore', 'ignore', 'pipe'],
    windowsHide: true,
  });
  running.set(child, unfinished);
  if (isPatient && child.pid) {
    try {
      setPriority(child.pid, constants.priority.PRIORITY_LOW);
    } catch {
      // Ignored: the process has already ended, or the system doesn't allow a lower priority.
    }
  }
  let errorOutput = '';
  child.stderr?.on('data', (text) => {
    errorOutput += text;
  });
  // ffmpeg may quit before it has read all its input. Without a listener, the resulting write
  // error would bring down this process.
  child.stdin?.on('error', () => {});
  child.stdin?.end(input);
  // A process ended by a signal, as in `killFfmpeg`, gives null, which counts as a failure below.
  const code = await new Promise<number | null>((resolve, reject) => {
    child.once('error', reject);
    child.once('exit', resolve);
  }).finally(() => running.delete(child));
  if (code !== 0) {
    await rm(unfinished, { force: true });
    throw new Error(`ffmpeg could not make ${basename(file)}: ${errorOutput.trim().slice(-400)}`);
  }
  await rename(unfinished, file);
  return file;
}
