import { readFile, writeFile } from 'node:fs/promises';
import { connect } from 'node:net';
import { join } from 'node:path';
import { type Browser, type Command, createBrowser, end, type Send, start, until } from './driver';

const PREFERENCES = {
  // Any free port. Firefox writes it into the profile's folder.
  'marionette.port': 0,
  'browser.startup.page': 0,
  'browser.shell.checkDefaultBrowser': false,
  'browser.aboutwelcome.enabled': false,
  'datareporting.policy.dataSubmissionEnabled': false,
  'media.autoplay.default': 0,
};

const COMMANDS: Record<Command, string> = {
  url: 'WebDriver:Navigate',
  refresh: 'WebDriver:Refresh',
  back: 'WebDriver:Back',
  'execute/sync': 'WebDriver:ExecuteScript',
  'element/click': 'WebDriver:ElementClick',
  'element/value': 'WebDriver:ElementSendKeys',
};

type MarionetteResponse = [
  kind: number,
  id: number,
  error: { message: string } | null,
  result: { value?: unknown } | null,
];

/** Connects to Marionette, Firefox's built-in automation, whose messages are JSON with a length prefix. */
async function connectTo(port: number): Promise<(name: string, parameters?: object) => Promise<unknown>> {
  const socket = connect(port, '127.0.0.1');
  const waiting = new Map<number, (result: MarionetteResponse) => void>();
  let received = Buffer.alloc(0);
  socket.on('data', (data) => {
    received = Buffer.concat([received, data]);
    for (;;) {
      const colon = received.indexOf(':');
      const next = colon + 1 + Number(received.subarray(0, colon));
      if (colon < 0 || received.length < next) return;
      const message = JSON.parse(received.subarray(colon + 1, next).toString());
      received = received.subarray(next);
      // Skips the first message, a greeting, which isn't an array.
      if (Array.isArray(message)) waiting.get(message[1])?.(message as MarionetteResponse);
    }
  });
  let last = 0;
  return (name, parameters = {}) =>
    new Promise((resolve, reject) => {
      const id = ++last;
      waiting.set(id, ([, , error, result]) => {
        waiting.delete(id);
        if (error) reject(new Error(`${name}: ${error.message}`));
        else resolve(result?.value);
      });
      const text = JSON.stringify([0, id, name, parameters]);
      socket.write(`${Buffer.byteLength(text)}:${text}`);
    });
}

export async function startFirefox(program: string, profile: string): Promise<Browser> {
  const preferences = Object.entries(PREFERENCES).map(
    ([name, value]) => `user_pref(${JSON.stringify(name)}, ${JSON.stringify(value)});`,
  );
  await writeFile(join(profile, 'user.js'), preferences.join('\n'));
  const firefox = start(
    program,
    ['--headless', '--no-remote', '--marionette', '--remote-allow-system-access', '--profile', profile],
    { HOME: profile, TMPDIR: profile },
  );
  const port = await until(async () => Number(await readFile(join(profile, 'MarionetteActivePort'), 'utf8')));
  const call = await connectTo(port);
  await call('WebDriver:NewSession');
  const send: Send = async (command, parameters) => {
    if (command !== 'back') return call(COMMANDS[command], parameters);
    // Uses the browser's back button, since WebDriver's command also stops at history entries that the button skips.
    await call('Marionette:SetContext', { value: 'chrome' });
    await call(COMMANDS['execute/sync'], { script: 'window.BrowserCommands.back()', args: [] });
    await call('Marionette:SetContext', { value: 'content' });
  };
  return createBrowser(send, () => end(firefox));
}
