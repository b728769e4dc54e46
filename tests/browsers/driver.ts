import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';

/** Sends one WebDriver command and answers its value. */
export type Send = (command: Command, parameters?: Record<string, unknown>) => Promise<unknown>;
export type Command = 'url' | 'refresh' | 'back' | 'execute/sync' | 'element/click' | 'element/value';

/** A browser other than the journeys' Chromium, as a person uses one. */
export interface Browser {
  open(address: string): Promise<void>;
  reload(): Promise<void>;
  /** The button in the browser's own bar. */
  goBack(): Promise<void>;
  /** Runs the function inside the page. */
  evaluate<Result, Arguments extends unknown[]>(
    script: (...given: Arguments) => Result,
    ...given: Arguments
  ): Promise<Result>;
  /** Clicks a control by the words with which its name, or a line that it shows, begins. */
  press(words: string): Promise<void>;
  type(keys: string): Promise<void>;
  close(): Promise<void>;
}

/** An element as WebDriver hands it out: its id, under a name that means nothing. */
type Reference = Record<string, string>;

/** Runs in the page. */
const findControl = (words: string) =>
  [...document.querySelectorAll<HTMLElement>('button, [role=button], [role=tab]')].find((control) => {
    // A title may be a picture.
    const named = [control, ...control.querySelectorAll('[aria-label]')];
    const names = [...named.map((one) => one.getAttribute('aria-label') ?? ''), ...control.innerText.split('\n')];
    return control.checkVisibility({ visibilityProperty: true }) && names.some((name) => name.startsWith(words));
  }) ?? null;

export function browserOver(send: Send, close: () => Promise<void>): Browser {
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

/** Starts a program that is told in its arguments where its files go. Its words matter to nobody. */
export const start = (program: string, args: string[], env: NodeJS.ProcessEnv = {}): ChildProcess =>
  spawn(program, args, { stdio: 'ignore', env: { ...process.env, ...env } });

/** Asks again until there is an answer. A busy machine may take its time over starting a browser. */
export async function until<Result>(ask: () => Promise<Result>): Promise<Result> {
  for (;;) {
    try {
      return await ask();
    } catch {
      await new Promise((resolve) => setTimeout(resolve, 100));
    }
  }
}
