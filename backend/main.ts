import { Hono } from 'hono';
import { announce, portSetting, serve } from '../scripts/serve';

const served = await serve(new Hono(), portSetting(4200));
announce({ address: served.address }, async () => served.server.closeAllConnections());
