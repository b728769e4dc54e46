import { announce, portSetting, serve } from '../scripts/serve';
import { settingsFor } from './addresses';
import { createSamples } from './samples';

const served = await serve(createSamples({ hasKnobs: process.env.KINZO_TEST === '1' }), portSetting(4300));
announce({ address: served.address, settings: settingsFor(served.address) }, async () =>
  served.server.closeAllConnections(),
);
