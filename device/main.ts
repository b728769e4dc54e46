import { homedir } from 'node:os';
import { join } from 'node:path';
import { announce, portSetting, serve } from '../scripts/serve';
import { createDevice } from './device';

const LANES = 3;

const dataHome = process.env.XDG_DATA_HOME || join(homedir(), '.local', 'share');
const device = createDevice({
  home: process.env.KINZO_HOME || join(dataHome, 'kinzo'),
  dist: process.env.KINZO_DIST ?? 'dist',
  settings: JSON.parse(process.env.KINZO_PAGE_SETTINGS ?? '{}'),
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
announce({ address: page.address }, async () => {
  for (const server of servers) server.closeAllConnections();
  await device.stop();
});
