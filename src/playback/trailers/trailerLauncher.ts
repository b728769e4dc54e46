import { nativeModules } from '#/platform/device/nativeModules';

/** Where trailers play. "player": inside the app. "youtube": on YouTube's own site. */
type TrailerMode = 'player' | 'youtube' | 'none';

const VIDEO_SITE_ID = /^[\w-]{6,20}$/;

export async function trailerMode(): Promise<TrailerMode> {
  try {
    const mode = await nativeModules.KinzoTrailer?.getMode();
    return mode === 'player' || mode === 'youtube' ? mode : 'none';
  } catch {
    // Without a known mode, no trailer plays.
    return 'none';
  }
}

/** `keys` are YouTube video ids. Returns those that the in-app player could not play, or null if nothing was opened. */
async function open(mode: TrailerMode, keys: string[], startKey: string): Promise<string[] | null> {
  const module = nativeModules.KinzoTrailer;
  if (!module || mode === 'none') return null;
  try {
    if (mode === 'player') return module.open ? ((await module.open(keys, startKey)) ?? []) : null;
    await module.openYouTube(startKey);
    return [];
  } catch {
    return null;
  }
}

/** Resolves to the keys that the in-app player could not play. Never rejects. */
export async function openTrailer(mode: TrailerMode, keys: string[], startKey: string): Promise<string[]> {
  return (await open(mode, keys, startKey)) ?? [];
}

/** Plays a YouTube video. Resolves to false if it did not open, which the caller must report to the user. */
export async function playVideoSiteId(id: string): Promise<boolean> {
  const key = id.trim();
  if (!VIDEO_SITE_ID.test(key)) return false;
  const refused = await open(await trailerMode(), [key], key);
  return refused?.length === 0;
}
