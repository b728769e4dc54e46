import type { AddonStream } from '#/addons/addonTypes';
import { isNamed, streamMatchesCurrentSource } from '#/addons/streams/sourceIdentity';
import { wasListedAt } from '#/sources/search/rowHistory';
import { streamFileHints } from '#/subtitles/search/subtitleRequest';
import type { CurrentSource } from '../playerSource';

type Playing = Pick<CurrentSource, 'uri' | 'infoHash' | 'fileIdx' | 'releaseTitle' | 'addonId' | 'streamHints'>;

/**
 * Returns a function that tells whether a row is the playing source. Some searches return new URLs each time: if none
 * matches, the row with the same add-on, name and file name counts, provided that there is only one.
 */
export function playingRowMatcher(rows: readonly AddonStream[], playing: Playing): (row: AddonStream) => boolean {
  const { uri, infoHash, fileIdx, releaseTitle, addonId, streamHints } = playing;
  const isSame = (row: AddonStream) =>
    streamMatchesCurrentSource(row, uri, infoHash, fileIdx, releaseTitle) || wasListedAt(row, uri);
  if (!releaseTitle || rows.some(isSame)) return isSame;
  const alike = rows.filter(
    (row) =>
      row.addonId === addonId &&
      isNamed(row, releaseTitle) &&
      streamFileHints(row.behaviorHints)?.filename === streamHints?.filename,
  );
  return (row) => alike.length === 1 && row === alike[0];
}
