// Plain JavaScript, because the start script needs it before any package is installed.
import { existsSync } from 'node:fs';
import { delimiter, join } from 'node:path';

export const PROGRAMS = {
  chromium: { setting: 'CHROMIUM', names: ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable'] },
  ffmpeg: { setting: 'FFMPEG', names: ['ffmpeg'] },
  'firefox-esr': { setting: 'FIREFOX', names: ['firefox-esr', 'firefox'] },
  'webkit2gtk-driver': { setting: 'WEBKIT_DRIVER', names: ['WebKitWebDriver'] },
  xvfb: { setting: 'XVFB', names: ['Xvfb'] },
};

export const fileOfProgram = (name) => (process.platform === 'win32' ? `${name}.exe` : name);

/** The full path of a program: that in its environment variable, else the first of its names on PATH, else null. */
export function findProgram(program) {
  const { setting, names } = PROGRAMS[program];
  if (process.env[setting]) return existsSync(process.env[setting]) ? process.env[setting] : null;
  for (const name of names.map(fileOfProgram)) {
    for (const folder of (process.env.PATH || '').split(delimiter)) {
      if (folder && existsSync(join(folder, name))) return join(folder, name);
    }
  }
  return null;
}
