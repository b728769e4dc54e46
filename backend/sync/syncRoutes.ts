import { Hono } from 'hono';
import { type Clock, isoTime, timeOf } from '../clock';
import { answer, answerFlat } from '../http/answer';
import { bodyOf, countOf, isRecord, listOf } from '../http/input';
import { invalid } from '../http/refusal';
import type { RequireAccount, SignedIn } from '../http/signedIn';
import type { ProfileOfCall } from '../profiles/profileOfCall';
import { type Profiles, publicProfile } from '../profiles/profiles';
import type { Addons } from './addons';
import type { Changes, Revision } from './changes';
import type { History } from './history';
import type { Library } from './library';
import type { Settings } from './settings';

export interface SyncServices {
  clock: Clock;
  changes: Changes;
  profiles: Profiles;
  settings: Settings;
  addons: Addons;
  library: Library;
  history: History;
  profileOf: ProfileOfCall;
  requireAccount: RequireAccount;
}

/** The account's side of "/sync": whole copies and changes out, a device's library, settings and add-ons in. */
export function syncRoutes(services: SyncServices) {
  const { clock, changes, profiles, settings, addons, library, history, profileOf, requireAccount } = services;
  const routes = new Hono<SignedIn>();
  routes.use(requireAccount);

  function recordOf(accountId: string, { profileId, resource, resourceId, deleted }: Revision): unknown {
    if (deleted) return null;
    if (resource === 'addon') return addons.get(accountId, resourceId);
    if (resource === 'profile') return publicProfile(profiles.get(accountId, resourceId));
    if (resource === 'settings') return { values: settings.get(profileId ?? '') };
    return resource === 'library' ? library.get(profileId ?? '', resourceId) : history.get(profileId ?? '', resourceId);
  }

  const isShelf = ({ resource }: Revision) => resource === 'library' || resource === 'history';

  routes.get('/snapshot', (context) => {
    const { accountId, deviceId } = context.var.caller;
    const profileId = profileOf(context);
    const now = clock.now();
    library.wasRead(profileId, deviceId, now);
    return context.json({
      success: true,
      data: {
        library: library.list(profileId),
        history: history.list(profileId),
        settings: { values: settings.get(profileId) },
      },
      serverTime: isoTime(now),
      highWaterRevision: changes.highest(accountId),
    });
  });

  routes.get('/revisions', (context) => {
    const { accountId, deviceId } = context.var.caller;
    const profileId = profileOf(context);
    const after = countOf(context.req.query('afterRevision'));
    const limit = Math.min(countOf(context.req.query('limit')) || 100, 500);
    // A number that this account never reached comes from a device that knew other data under this name.
    if (after === undefined || after > changes.highest(accountId)) {
      return context.json({ success: true, code: 'full_snapshot_required', data: [], nextRevision: 0, hasMore: false });
    }
    const waiting = changes.since(accountId, profileId, after);
    const page = waiting.slice(0, limit);
    if (page.some(isShelf)) library.wasRead(profileId, deviceId, clock.now());
    return context.json({
      success: true,
      data: page.map((revision) => ({
        revision: revision.revision,
        resource: revision.resource,
        resourceId: revision.resourceId,
        operation: revision.deleted ? 'delete' : 'upsert',
        data: recordOf(accountId, revision),
        changedAt: isoTime(revision.changedAt),
      })),
      nextRevision: page.at(-1)?.revision ?? after,
      hasMore: waiting.length > page.length,
    });
  });

  routes.get('/changes', (context) => {
    const { accountId } = context.var.caller;
    const profileId = profileOf(context);
    const since = timeOf(context.req.query('since')) ?? 0;
    const changed = changes.since(accountId, profileId, 0).filter(({ changedAt }) => changedAt > since);
    const records = (resource: string) =>
      changed
        .filter((revision) => revision.resource === resource && !revision.deleted)
        .map((revision) => recordOf(accountId, revision));
    return context.json({
      success: true,
      data: {
        library: records('library'),
        history: records('history'),
        collections: [],
        // A device that asks here takes a snapshot as well, and that one has the settings.
        settings: null,
        deletions: changed
          .filter(({ deleted }) => deleted)
          .map(({ resource, resourceId }) => ({ resource, resourceId })),
      },
      serverTime: isoTime(clock.now()),
    });
  });

  routes.post('/library', async (context) => {
    const body = await bodyOf(context);
    library.push(context.var.caller, profileOf(context, body.profileId), listOf(body.library));
    return context.json({ success: true });
  });

  routes.get('/settings', (context) => answerFlat(context, { settings: settings.get(profileOf(context)) }));
  routes.post('/settings', async (context) => {
    const body = await bodyOf(context);
    if (!isRecord(body.settings)) throw invalid('settings', 'Settings must be an object');
    settings.set(context.var.caller, profileOf(context, body.profileId), body.settings);
    return answer(context);
  });

  routes.get('/addons', (context) => {
    const { accountId } = context.var.caller;
    const state = addons.state(accountId);
    return answerFlat(context, {
      addons: addons.list(accountId),
      addonsSeededAt: state ? isoTime(state.seededAt) : null,
      removedDefaultAddonIds: state?.removedDefaults ?? [],
    });
  });
  routes.put('/addons', async (context) => {
    const body = await bodyOf(context);
    return answer(context, { applied: addons.replace(context.var.caller, listOf(body.addons), body.clientUpdatedAt) });
  });
  routes.delete('/addons', async (context) => {
    const body = await bodyOf(context);
    return answer(context, { applied: addons.replace(context.var.caller, [], body.clientUpdatedAt) });
  });

  routes.get('/addons/tracking-consent', (context) =>
    answer(context, { addonIds: addons.consents(profileOf(context)) }),
  );
  routes.put('/addons/tracking-consent/:addonId', async (context) => {
    const { consent } = await bodyOf(context);
    if (typeof consent !== 'boolean') throw invalid('consent', 'Consent must be true or false');
    addons.setConsent(profileOf(context), context.req.param('addonId'), consent);
    return answer(context, { consent });
  });

  return routes;
}
