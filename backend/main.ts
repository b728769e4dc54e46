import { join } from 'node:path';
import { openHome } from '../server/home';
import { claimData } from '../server/keeper';
import { announce, portSetting, serve } from '../server/serve';
import { createBackend } from './backend';
import { openDatabase } from './store/database';
import { UnusableData } from './store/unusableData';
import { siteOf } from './trackers/trackerSite';

const isTest = process.env.KINZO_TEST === '1';
const inMemory = (isTest && !process.argv.includes('--keep')) || process.argv.includes('--memory');
const publicUrl = process.env.KINZO_PUBLIC_URL || undefined;
if (publicUrl && !(URL.canParse(publicUrl) && /^https?:/.test(publicUrl))) {
  console.error('KINZO_PUBLIC_URL must be an address such as https://kinzo.example.org');
  process.exit(1);
}
const home = openHome();

let stop = async () => {};
let announced: string | undefined;

function announceOnce(address: string, isOfAnother = false) {
  if (announced) return;
  announced = address;
  const settings = {
    API_BASE_URL: address,
    FORGOT_PASSWORD_URL: `${address}/sites/password`,
    SIMKL_WEB_URL: siteOf(address, 'simkl'),
    PINDLE_WEB_URL: siteOf(address, 'pindle'),
  };
  announce({ address, settings, isOfAnother }, () => stop());
}

function giveUp(error: unknown): never {
  console.error(error instanceof UnusableData ? error.message : error);
  process.exit(1);
}

async function run(port: number): Promise<string> {
  const backend = createBackend({
    ...(!inMemory && {
      database: await openDatabase(join(home, 'accounts.db'), join(home, 'accounts.jsonl')),
      pictures: join(home, 'feedback'),
    }),
    samplesUrl: process.env.SAMPLES_URL,
    publicUrl,
    withTestKnobs: isTest,
    // There is no post office here: whoever runs Kinzo reads the code on the console.
    sendMail: ({ to, code }) => console.log(`The code for ${to} is ${code}`),
  });
  const { server, address } = await serve(backend.app, port);
  backend.attachSockets(server);
  stop = async () => {
    server.closeAllConnections();
    await backend.close();
  };
  announceOnce(address);
  return address;
}

if (inMemory) await run(portSetting(4200));
else {
  let port = portSetting(4200);
  let claim = await claimData(home, 'accounts');
  while ('gone' in claim) {
    console.log(`Another Kinzo keeps the accounts at ${claim.address}; this one uses them too.`);
    announceOnce(claim.address, true);
    // When the other ends, this one goes on in its place.
    port = Number(new URL(claim.address).port);
    await claim.gone;
    claim = await claimData(home, 'accounts');
  }
  claim.answersAt(await run(port).catch(giveUp));
}
