import { openHome } from '../server/home';
import { announce, portSetting, serve } from '../server/serve';
import { SETTING_NAMES } from '../src/platform/settingNames';
import { createDevice } from './device';

const LANES = 6;

/** The services at home stand in for every outside one whose address nobody has given. */
const settings: Record<string, string> = JSON.parse(process.env.KINZO_STAND_INS ?? '{}');
for (const name of SETTING_NAMES) {
  const given = process.env[name];
  // The app puts a path right behind these.
  if (given) settings[name] = name.endsWith('_BASE_URL') ? given.replace(/\/+$/, '') : given;
}

const device = createDevice({
  home: openHome(),
  downloads: process.env.KINZO_DOWNLOADS,
  dist: process.env.KINZO_LIVE ? (await import('./livePage')).serveLivePage : (process.env.KINZO_DIST ?? 'dist'),
  settings,
});
const page = await serve(device.app, portSetting(4100));
const servers = [page.server];
device.addresses.push(page.address);
for (let lane = 1; lane <= LANES; lane++) {
  // Near the page's own port, so that a page finds them where they were after a restart of the companion.
  const served = await serve(device.app, page.port + lane);
  servers.push(served.server);
  device.addresses.push(served.address);
}
// The torrent engine throws at some of what strangers send it, in callbacks of its own that nothing can be put around.
// That costs one connection, and must not cost the film, the downloads and the page. The message may name an address.
process.on('uncaughtException', (error: NodeJS.ErrnoException) => {
  const frames = error?.stack?.split('\n').filter((line) => /^\s+at /.test(line)) ?? [];
  console.error([`The companion goes on after a fault: ${error?.code ?? error?.name}`, ...frames].join('\n'));
});
announce({ address: page.address }, async () => {
  for (const server of servers) server.closeAllConnections();
  await device.stop();
});
