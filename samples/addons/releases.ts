import { createHash } from 'node:crypto';
import { type Playable, playable } from '../library/playables';

interface Release {
  /** Shown in large type in the source's row. */
  label: string;
  /** End of the release name, starting with the quality. */
  tail: string;
  /** The format that is really sent, whatever the release name says. */
  served: 'mp4' | 'mkv' | 'webm' | 'hls' | 'torrent';
  seeders?: number;
  note?: string;
}

/** Megabytes per minute of the real files. A format has the same bit rate for every film. */
const MB_PER_MINUTE: Record<Release['served'], number> = { mp4: 4, mkv: 4.7, webm: 4.6, hls: 4.2, torrent: 4 };

export const sizeText = (film: Playable, served: Release['served']): string =>
  `💾 ${Math.round((film.seconds / 60) * MB_PER_MINUTE[served])} MB`;

/** Releases whose names state the quality and format that are really sent. The first one is rendered fastest. */
export const PLAIN_RELEASES: Release[] = [
  { label: '480p', tail: '480p.WEB-DL.AAC2.0.H.264-KITE', served: 'mp4' },
  { label: '480p', tail: '480p.WEBRip.DUAL.AAC2.0.H.264-TANDEM', served: 'mkv', note: '🇬🇧 🇫🇷' },
  { label: '480p', tail: '480p.HDTV.Adaptive.AAC2.0.H.264-STREAM', served: 'hls' },
  { label: '360p', tail: '360p.WEB-DL.Opus.2.0.VP9-FERN', served: 'webm' },
];

/** Release names of nearly every kind. */
export const REEL_RELEASES: Release[] = [
  {
    label: '4K DV',
    tail: '2160p.WEB-DL.DDP5.1.Atmos.DV.HDR10.HEVC-LANTERN',
    served: 'mkv',
    seeders: 212,
  },
  {
    label: '4K HDR',
    tail: '2160p.BluRay.REMUX.HDR10.HEVC.TrueHD.7.1-GRAIN',
    served: 'mkv',
    seeders: 64,
  },
  { label: '1080p', tail: '1080p.BluRay.x265.10bit.DTS-HD.MA.5.1-HALO', served: 'mkv', seeders: 148 },
  { label: '1080p', tail: '1080p.WEB-DL.AAC2.0.H.264-KITE', served: 'mp4', seeders: 391 },
  {
    label: '1080p',
    tail: '1080p.WEBRip.DUAL.AAC2.0.x264-TANDEM',
    served: 'mkv',
    seeders: 87,
    note: '🇬🇧 🇫🇷',
  },
  { label: '1080p', tail: '1080p.WEB-DL.Adaptive.AAC2.0.H.264-STREAM', served: 'hls' },
  { label: '720p', tail: '720p.WEBRip.x264.AAC-MOTH', served: 'mp4', seeders: 503 },
  { label: '720p', tail: '720p.WEB-DL.Opus.2.0-FERN', served: 'webm', seeders: 22 },
  { label: '480p', tail: '480p.DVDRip.XviD-TINCAN', served: 'mp4', seeders: 9 },
  {
    label: '1080p',
    tail: '1080p.WEB-DL.TRUEFRENCH.AAC2.0.H.264-BAGUETTE',
    served: 'mp4',
    seeders: 31,
    note: '🇫🇷',
  },
  { label: '1080p', tail: '1080p.HDCAM.x264-SHAKY', served: 'mp4', seeders: 1204 },
  { label: '4K', tail: '2160p.WEB-DL.HDR10.AAC2.0.HEVC-SWARM', served: 'torrent', seeders: 77 },
];

export const ATTIC_RELEASES: Release[] = [
  { label: '[KZ+] 1080p', tail: '1080p.BluRay.REMUX.AVC.FLAC.2.0-DUST', served: 'mkv' },
  { label: '[KZ+] 1080p', tail: '1080p.WEB-DL.AAC2.0.H.264-KITE', served: 'mp4' },
  { label: '720p', tail: '720p.HDTV.AC3.x264-OWL', served: 'mp4' },
];

function asStream(release: Release, film: Playable, addon: string, origin: string) {
  const fileName = `${film.releaseName}.${release.tail}`;
  const details = [release.seeders ? `👤 ${release.seeders}` : '', sizeText(film, release.served), release.note ?? ''];
  const stream = {
    name: `${addon}\n${release.label}`,
    title: `${fileName}\n${details.filter(Boolean).join(' ')}`,
    behaviorHints: {
      bingeGroup: `${addon.toLowerCase()}|${release.tail}`,
      ...(release.served === 'hls' || release.served === 'torrent'
        ? {}
        : { filename: `${fileName}.${release.served}` }),
    },
  };
  if (release.served === 'torrent') {
    return {
      ...stream,
      infoHash: createHash('sha1').update(fileName).digest('hex'),
      fileIdx: 0,
      sources: [`tracker:${origin.replace('http', 'ws')}/tracker`],
    };
  }
  const path = release.served === 'hls' ? 'index.m3u8' : `${fileName}.${release.served}`;
  return { ...stream, url: `${origin}/films/${film.key}/${path}` };
}

/** The releases of a title. Empty if it is unknown or not released yet. */
export function streamsOf(releases: Release[], id: string, addon: string, origin: string): object[] {
  const film = playable(id, Date.now());
  return film ? releases.map((release) => asStream(release, film, addon, origin)) : [];
}
