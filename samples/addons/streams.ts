import { playable } from '../library/playables';
import type { Addon } from './protocol';
import { ATTIC_RELEASES, REEL_RELEASES, streamsOf } from './releases';

export function createStreamAddon(
  info: { id: string; name: string; description: string; path: string },
  stream: Addon['stream'],
) {
  return {
    manifest: (origin: string) => ({
      id: info.id,
      version: '1.0.0',
      name: info.name,
      description: info.description,
      logo: `${origin}/logos/${info.path}.svg`,
      resources: ['stream'],
      types: ['movie', 'series'],
      idPrefixes: ['tt', 'kitsu:'],
      catalogs: [],
    }),
    stream,
  } satisfies Addon;
}

/** Responds at once, with releases of every kind. */
export const reel = createStreamAddon(
  { id: 'home.kinzo.reel', name: 'Reel to Reel', description: 'Short films in every quality.', path: 'reel' },
  ({ id, origin }) => {
    const streams = streamsOf(REEL_RELEASES, id, 'Reel', origin);
    const film = playable(id, Date.now());
    if (film) {
      const trailer = `kz-${film.title.id.slice(2)}-1`;
      streams.push({ name: 'Reel\nTrailer', title: `${film.title.name} (official trailer)`, ytId: trailer });
    }
    return { streams };
  },
);

const ATTIC_DELAY_MS = 6000;

/** Responds after a delay, as slow add-ons do. */
export const attic = createStreamAddon(
  { id: 'home.kinzo.attic', name: 'The Attic', description: 'Slow to find things, but has them.', path: 'attic' },
  async ({ id, origin }) => {
    await new Promise((resolve) => setTimeout(resolve, ATTIC_DELAY_MS));
    return { streams: streamsOf(ATTIC_RELEASES, id, 'Attic', origin) };
  },
);

/** Sources that fail, each in a different way. */
export const mishaps = createStreamAddon(
  { id: 'home.kinzo.mishaps', name: 'Mishaps', description: 'Sources that do not work.', path: 'mishaps' },
  ({ id, origin }) => {
    const film = playable(id, Date.now());
    if (!film) return null;
    const row = (title: string, rest: object) => ({ name: 'Mishaps\n1080p', title, ...rest });
    const address = (kind: string) => `${origin}/mishap-files/${kind}/${film.key}/${film.releaseName}.1080p.WEB-DL.mp4`;
    return {
      streams: [
        row('A link that is gone', { url: address('gone') }),
        row('A page in place of the film', { url: address('page') }),
        row('A server that is busy', { url: address('busy') }),
        row('A server that never sends anything', { url: address('silent') }),
        row('A film that breaks off', { url: address('broken-off') }),
        row('A page to open elsewhere', { externalUrl: address('page') }),
        row('Only for another country', {
          url: address('gone'),
          behaviorHints: { countryWhitelist: ['xxx'] },
        }),
      ],
    };
  },
);
