import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';

export type Send = (command: Command, parameters?: Record<string, unknown>) => Promise<unknown>;
export type Command = 'url' | 'refresh' | 'back' | 'execute/sync' | 'element/click' | 'element/value';

/** Controls a browser other than the journeys' Chromium. */
export interface Browser {
  open(address: string): Promise<void>;
  reload(): Promise<void>;
  goBack(): Promise<void>;
  evaluate<Result, Arguments extends unknown[]>(
    script: (...given: Arguments) => Result,
    ...given: Arguments
  ): Promise<Result>;
  /** Clicks the control whose name, or a line of its text, starts with `words`. */
  press(words: string): Promise<void>;
  type(keys: string): Promise<void>;
  close(): Promise<void>;
}

/** A WebDriver element reference: an object whose only value is the element's id. */
type Reference = Record<string, string>;

/** Runs in the page, so it can't use anything from this file. */
const findControl = (words: string) =>
  [...document.querySelectorAll<HTMLElement>('button, [role=button], [role=tab]')].find((control) => {
    // Includes labels inside the control, since a title may be an image.
    const named = [control, ...control.querySelectorAll('[aria-label]')];
    const names = [...named.map((one) => one.getAttribute('aria-label') ?? ''), ...control.innerText.split('\n')];
    return control.checkVisibility({ visibilityProperty: true }) && names.some((name) => name.startsWith(words));
  }) ?? null;

export function createBrowser(send: Send, close: () => Promise<void>): Browser {
  const evaluate = async <Result, Arguments extends unknown[]>(
    script: (...given: Arguments) => Result,
    ...args: Arguments
  ) => (await send('execute/sync', { script: `return (${script}).apply(null, arguments)`, args })) as Result;
  const idOf = (element: unknown) => Object.values(element as Reference)[0];
  return {
    evaluate,
    open: async (url) => void (await send('url', { url })),
    reload: async () => void (await send('refresh')),
    goBack: async () => void (await send('back')),
    async press(words) {
      const control = await evaluate(findControl, words);
      if (!control) throw new Error(`There is no "${words}" to press`);
      await send('element/click', { id: idOf(control) });
    },
    async type(text) {
      await send('element/value', { id: idOf(await evaluate(() => document.body)), text });
    },
    close,
  };
}

export async function end(child: ChildProcess): Promise<void> {
  if (child.exitCode !== null || child.signalCode !== null) return;
  const ended = once(child, 'exit');
  child.kill();
  await ended;
}

/** Starts a program without showing its output. */
export const start = (program: string, args: string[], env: NodeJS.ProcessEnv = {}): ChildProcess =>
  spawn(program, args, { stdio: 'ignore', env: { ...process.env, ...env } });

/** Retries until the promise resolves, since browsers start slowly on a busy machine. */
export async function until<Result>(attempt: () => Promise<Result>): Promise<Result> {
  for (;;) {
    try {
      return await attempt();
    } catch {
      await new Promise((resolve) => setTimeout(resolve, 100));
    }
  }
}
