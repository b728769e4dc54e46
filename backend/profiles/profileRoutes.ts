import { Hono } from 'hono';
import * as v from 'valibot';
import { THEME_CATALOG_VERSION, THEME_IDS } from '../../src/ui/theme/themeIds';
import { readBody, Text } from '../http/body';
import { respond } from '../http/respond';
import type { RequireAccount, SignedInEnv } from '../http/signedIn';
import { NewPin, type ParentalPin, PinProof } from './parentalPin';
import { type Profile, ProfileFields, type Profiles, publicProfile } from './profiles';

const themeOf = ({ id, theme }: Profile) => ({
  profileId: id,
  theme: { ...theme, catalogVersion: THEME_CATALOG_VERSION, effectiveThemeId: theme.themeId },
});

export function profileRoutes(
  profiles: Profiles,
  pin: ParentalPin,
  requireSession: RequireAccount,
  requireSpace: RequireAccount,
) {
  const routes = new Hono<SignedInEnv>();
  routes.use(requireSession);

  routes.get('/', (context) => {
    const { accountId } = context.var.caller;
    const list = profiles.list(accountId).map(publicProfile);
    // Devices keep local data of a profile until its ID appears in `deletedIds`.
    return context.json({ success: true, profiles: list, deletedIds: profiles.deletedIds(accountId) });
  });
  routes.post('/', requireSpace, async (context) => {
    pin.checkMayManageProfiles(context.var.caller);
    const profile = profiles.create(context.var.caller, await readBody(context, ProfileFields));
    return context.json({ success: true, profile: publicProfile(profile) }, 201);
  });

  routes.get('/theme', (context) => {
    const { accountId, profileId } = context.var.caller;
    return respond(context, themeOf(profiles.get(accountId, profileId)));
  });
  routes.patch('/theme', async (context) => {
    const { caller } = context.var;
    const { themeId } = await readBody(context, v.object({ themeId: v.picklist(THEME_IDS) }));
    return respond(context, themeOf(profiles.setTheme(caller, themeId)));
  });

  routes.get('/pin', (context) => respond(context, { hasPin: pin.isSet(context.var.caller.accountId) }));
  routes.post('/pin/verify', async (context) => {
    const { accountId } = context.var.caller;
    const body = await readBody(context, v.object({ pin: Text }));
    const valid = await pin.isRight(accountId, body.pin);
    return respond(context, { valid, hasPin: pin.isSet(accountId) });
  });
  routes.post('/pin', async (context) => {
    await pin.set(context.var.caller, await readBody(context, NewPin));
    return respond(context);
  });
  routes.delete('/pin', async (context) => {
    await pin.remove(context.var.caller, await readBody(context, PinProof));
    return respond(context);
  });

  routes.patch('/:id', async (context) => {
    pin.checkMayManageProfiles(context.var.caller);
    const profile = profiles.change(
      context.var.caller,
      context.req.param('id'),
      await readBody(context, ProfileFields),
    );
    return context.json({ success: true, profile: publicProfile(profile) });
  });
  routes.delete('/:id', (context) => {
    pin.checkMayManageProfiles(context.var.caller);
    profiles.remove(context.var.caller, context.req.param('id'));
    return respond(context);
  });

  return routes;
}
