import { announce, portSetting, serve } from '../scripts/serve';
import { createDevice } from './device';

const device = createDevice({
  dist: process.env.KINZO_DIST ?? 'dist',
  settings: JSON.parse(process.env.KINZO_PAGE_SETTINGS ?? '{}'),
});
const served = await serve(device.app, portSetting(4100));
announce({ address: served.address }, async () => {
  served.server.closeAllConnections();
  await device.stop();
});
