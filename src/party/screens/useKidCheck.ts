import { useProfiles } from '#/account/ProfileProvider';
import { catalogService } from '#/addons/titles/catalogService';
import { useLoaded } from '#/core/useLoaded';

interface NamedTitle {
  type: string | null;
  imdbId: string | null;
  videoId?: string | null;
}

/** Also returns false if the title can't be looked up: another user chose it, so it may be unsuitable. */
async function isForKids({ type, imdbId, videoId }: NamedTitle): Promise<boolean> {
  const ids = new Set([imdbId, /^tt\d+/.exec(videoId ?? '')?.[0] ?? imdbId]);
  const lookUp = (id: string | null) => (id ? catalogService.isFoundForKids(type ?? 'movie', id) : false);
  return (await Promise.all([...ids].map(lookUp))).every(Boolean);
}

/** Whether the active profile may see a party's title. */
export function useKidCheck(title: NamedTitle | null): 'allowed' | 'refused' | 'unknown' {
  const isKid = useProfiles((state) => state.activeProfile?.isKid ?? false);
  const key = isKid && title && `${title.type}|${title.imdbId}|${title.videoId}`;
  const isAllowed = useLoaded(key, async () => title !== null && isForKids(title));
  if (!isKid || isAllowed) return 'allowed';
  return isAllowed === false ? 'refused' : 'unknown';
}
