import { createHash } from 'node:crypto';
import { type Playable, playable } from '../library/playables';

interface Release {
  /** What stands in large type on the source's row. */
  label: string;
  /** The end of the release name, from the quality on. */
  tail: string;
  /** How the film is really served. */
  served: 'mp4' | 'mkv' | 'webm' | 'hls' | 'torrent';
  /** What the release says of itself: these names promise more than a short sample film holds. */
  size: string;
  seeders?: number;
  note?: string;
}

/** What the films really are. The first is the one that plays soonest. */
export const PLAIN: Release[] = [
  { label: '480p', tail: '480p.WEB-DL.AAC2.0.H.264-KITE', served: 'mp4', size: '8 MB' },
  { label: '480p', tail: '480p.WEBRip.DUAL.AAC2.0.H.264-TANDEM', served: 'mkv', size: '10 MB', note: '🇬🇧 🇫🇷' },
  { label: '480p', tail: '480p.HDTV.Adaptive.AAC2.0.H.264-STREAM', served: 'hls', size: '8 MB' },
  { label: '360p', tail: '360p.WEB-DL.Opus.2.0.VP9-FERN', served: 'webm', size: '12 MB' },
];

/** One release of nearly every kind that a film comes in, by its name. */
export const REEL: Release[] = [
  {
    label: '4K DV',
    tail: '2160p.WEB-DL.DDP5.1.Atmos.DV.HDR10.HEVC-LANTERN',
    served: 'mkv',
    size: '14.2 GB',
    seeders: 212,
  },
  {
    label: '4K HDR',
    tail: '2160p.BluRay.REMUX.HDR10.HEVC.TrueHD.7.1-GRAIN',
    served: 'mkv',
    size: '38.6 GB',
    seeders: 64,
  },
  { label: '1080p', tail: '1080p.BluRay.x265.10bit.DTS-HD.MA.5.1-HALO', served: 'mkv', size: '6.3 GB', seeders: 148 },
  { label: '1080p', tail: '1080p.WEB-DL.AAC2.0.H.264-KITE', served: 'mp4', size: '2.4 GB', seeders: 391 },
  {
    label: '1080p',
    tail: '1080p.WEBRip.DUAL.AAC2.0.x264-TANDEM',
    served: 'mkv',
    size: '3.1 GB',
    seeders: 87,
    note: '🇬🇧 🇫🇷',
  },
  { label: '1080p', tail: '1080p.WEB-DL.Adaptive.AAC2.0.H.264-STREAM', served: 'hls', size: '1.9 GB' },
  { label: '720p', tail: '720p.WEBRip.x264.AAC-MOTH', served: 'mp4', size: '940 MB', seeders: 503 },
  { label: '720p', tail: '720p.WEB-DL.Opus.2.0-FERN', served: 'webm', size: '610 MB', seeders: 22 },
  { label: '480p', tail: '480p.DVDRip.XviD-TINCAN', served: 'mp4', size: '350 MB', seeders: 9 },
  {
    label: '1080p',
    tail: '1080p.WEB-DL.TRUEFRENCH.AAC2.0.H.264-BAGUETTE',
    served: 'mp4',
    size: '2.2 GB',
    seeders: 31,
    note: '🇫🇷',
  },
  { label: '1080p', tail: '1080p.HDCAM.x264-SHAKY', served: 'mp4', size: '1.4 GB', seeders: 1204 },
  { label: '4K', tail: '2160p.WEB-DL.HDR10.AAC2.0.HEVC-SWARM', served: 'torrent', size: '11.8 GB', seeders: 77 },
];

export const ATTIC: Release[] = [
  { label: '[KZ+] 1080p', tail: '1080p.BluRay.REMUX.AVC.FLAC.2.0-DUST', served: 'mkv', size: '19.7 GB' },
  { label: '[KZ+] 1080p', tail: '1080p.WEB-DL.AAC2.0.H.264-KITE', served: 'mp4', size: '2.4 GB' },
  { label: '720p', tail: '720p.HDTV.AC3.x264-OWL', served: 'mp4', size: '1.1 GB' },
];

function asStream(release: Release, film: Playable, addon: string, origin: string) {
  const fileName = `${film.releaseName}.${release.tail}`;
  const facts = [release.seeders ? `👤 ${release.seeders}` : '', `💾 ${release.size}`, release.note ?? ''];
  const stream = {
    name: `${addon}\n${release.label}`,
    title: `${fileName}\n${facts.filter(Boolean).join(' ')}`,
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

/** The releases of what an id plays; none of what it does not know or is not out yet. */
export function streamsOf(releases: Release[], id: string, addon: string, origin: string): object[] {
  const film = playable(id, Date.now());
  return film ? releases.map((release) => asStream(release, film, addon, origin)) : [];
}
