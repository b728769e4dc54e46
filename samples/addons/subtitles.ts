import { playable } from '../library/playables';
import type { Addon } from './protocol';

/** Files in different formats, character sets and archives. */
const FILES = [
  { lang: 'eng', file: 'eng.srt', label: 'SRT' },
  { lang: 'eng', file: 'eng-hearing-impaired.vtt', label: 'WebVTT, SDH' },
  { lang: 'eng', file: 'eng-styled.ass', label: 'ASS' },
  { lang: 'eng', file: 'eng-late.srt', label: 'SRT, 3 seconds late' },
  { lang: 'fre', file: 'fre-windows-1252.srt', label: 'SRT' },
  { lang: 'spa', file: 'spa.zip', label: 'ZIP' },
  { lang: 'ger', file: 'ger.srt.gz', label: 'GZIP' },
  { lang: 'rus', file: 'rus-windows-1251.srt', label: 'SRT' },
  { lang: 'jpn', file: 'jpn-utf-16.srt', label: 'SRT' },
  { lang: 'ara', file: 'ara-windows-1256.srt', label: 'SRT' },
];

/** Simulates the public subtitles add-on. */
export const subtitles: Addon = {
  manifest: (origin) => ({
    id: 'org.stremio.opensubtitlesv3',
    version: '1.0.0',
    name: 'OpenSubtitles V3',
    description: 'Subtitle search for movies and series via OpenSubtitles.',
    logo: `${origin}/logos/subtitles.svg`,
    resources: ['subtitles'],
    types: ['movie', 'series'],
    idPrefixes: ['tt'],
    catalogs: [],
  }),
  subtitles({ id, origin }) {
    const film = playable(id, Date.now());
    if (!film) return { subtitles: [] };
    return {
      subtitles: FILES.map(({ file, ...entry }) => ({
        id: `${film.key}-${file}`,
        url: `${origin}/subtitle-files/${film.key}/${film.seconds}/${file}`,
        ...entry,
      })),
    };
  },
};
