import { Hono } from 'hono';
import * as v from 'valibot';
import { readBody } from '../http/body';
import { parseCount } from '../http/query';
import { respond, respondFlat } from '../http/respond';
import type { RequireAccount, SignedInEnv } from '../http/signedIn';
import type { ProfileOfRequest } from '../profiles/profileOfRequest';
import { AddonList, LibraryPush, SettingsPush } from './syncBodies';
import { createSyncReads, type SyncReadServices } from './syncReads';

/** Maximum body size: enough for a thousand titles, or for dozens of add-ons with all their catalogues. */
const LIST_BYTES = 16 * 1024 * 1024;
const SETTINGS_BYTES = 1024 * 1024;

interface SyncServices extends SyncReadServices {
  profileOf: ProfileOfRequest;
  requireAccount: RequireAccount;
}

/** Routes under "/sync": devices read snapshots and changes, and write their library, settings and add-ons. */
export function syncRoutes(services: SyncServices) {
  const { settings, addons, library, profileOf, requireAccount } = services;
  const reads = createSyncReads(services);
  const routes = new Hono<SignedInEnv>();
  routes.use(requireAccount);

  routes.get('/snapshot', (context) => context.json(reads.snapshot(context.var.caller, profileOf(context))));
  routes.get('/revisions', (context) => {
    const { afterRevision, limit } = context.req.query();
    return context.json(
      reads.revisions(context.var.caller, profileOf(context), parseCount(afterRevision), parseCount(limit)),
    );
  });
  routes.get('/changes', (context) =>
    context.json(reads.changes(context.var.caller, profileOf(context), context.req.query('since'))),
  );

  routes.post('/library', async (context) => {
    const body = await readBody(context, LibraryPush, LIST_BYTES);
    library.push(context.var.caller, profileOf(context, body.profileId), body.library);
    return context.json({ success: true });
  });

  routes.get('/settings', (context) => respondFlat(context, { settings: settings.get(profileOf(context)) }));
  routes.post('/settings', async (context) => {
    const body = await readBody(context, SettingsPush, SETTINGS_BYTES);
    settings.push(context.var.caller, profileOf(context, body.profileId), body);
    return respond(context);
  });

  // Doesn't use `respondFlat`, which would send this long list twice.
  routes.get('/addons', (context) => context.json({ success: true, ...addons.read(context.var.caller.accountId) }));
  routes.put('/addons', async (context) => {
    const body = await readBody(context, AddonList, LIST_BYTES);
    return respond(context, { applied: addons.replace(context.var.caller, body.addons, body.readAt) });
  });
  routes.delete('/addons', async (context) => {
    const { readAt } = await readBody(context, AddonList);
    return respond(context, { applied: addons.replace(context.var.caller, [], readAt) });
  });

  routes.get('/addons/tracking-consent', (context) =>
    respond(context, { addonIds: addons.consents(profileOf(context)) }),
  );
  routes.put('/addons/tracking-consent/:addonId', async (context) => {
    const { consent } = await readBody(context, v.object({ consent: v.boolean() }));
    addons.setConsent(profileOf(context), context.req.param('addonId'), consent);
    return respond(context, { consent });
  });

  return routes;
}
