import { homedir } from 'node:os';
import { join } from 'node:path';
import { announce, portSetting, serve } from '../scripts/serve';
import { createBackend } from './backend';
import { openJournal } from './store/journal';

const isTest = process.env.KINZO_TEST === '1';
const inMemory = isTest || process.argv.includes('--memory');
const dataHome = process.env.XDG_DATA_HOME || join(homedir(), '.local', 'share');
const home = process.env.KINZO_HOME || join(dataHome, 'kinzo');

const backend = createBackend({
  ...(!inMemory && { journal: openJournal(join(home, 'accounts.jsonl')) }),
  samplesUrl: process.env.SAMPLES_URL,
  withTestKnobs: isTest,
  // There is no post office here: whoever runs Kinzo reads the code on the console.
  sendMail: ({ to, code }) => console.log(`The code for ${to} is ${code}`),
});
const served = await serve(backend.app, portSetting(4200));
backend.attachSockets(served.server);
announce({ address: served.address, settings: { API_BASE_URL: served.address } }, async () => {
  served.server.closeAllConnections();
  await backend.close();
});
