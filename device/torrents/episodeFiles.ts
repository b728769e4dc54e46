interface VideoFile {
  /** Begins with the torrent's name, unless this is its only file. */
  path: string;
  length: number;
}

/**
 * Patterns for the episode's number in a file name, from the most to the least certain. They check what precedes the
 * number with lookbehinds, so that each match begins with the number.
 */
function patternsFor(season: string | undefined, episode: string): RegExp[] {
  // "05", "05v2" and "5of6", but not "5bit"
  const number = `0*${episode}(?:v\\d|of\\d+)?(?![a-z\\d])`;
  // "- 05" and "Ep05", but not "x265" or "5.1"
  const word = `(?<=[^a-z\\d]|ep?|\\d[xх])${number}(?!\\.\\d(?!\\d))`;
  const patterns = season
    ? [
        // "S01E05", "S01E04-E05", "S01E04-05" and "1x05", also with a Cyrillic "х"
        `(?<=(?<![a-z\\d])s?0*${season}[ ._-]*(?:ep?|[xх])(?:\\d+(?:-|-?e))?)${number}`,
        // "Season 1/05" and "S1 - 05"
        `(?=\\d)(?<=(?<!\\d)0?${season}(?!\\d)(?:[^/]*/)?\\D*)${word}`,
        word,
        // "105"
        `(?<![a-z\\d])${season}(?=\\d\\d)${number}`,
      ]
    : [word];
  return patterns.map((pattern) => new RegExp(pattern, 'gi'));
}

/**
 * Finds an episode's file by name, in the torrent of a season or series. `videoId` ends with the season and the episode,
 * as in "tt0123456:1:5". Ids of anime, such as "kitsu:7442:5", contain no season.
 */
export function fileOfEpisode<File extends VideoFile>(files: File[], videoId = ''): File | undefined {
  const [, season, episode] = /^(?:tt\d+|[^:]+:[^:]+)(?::(\d+))?:(\d+)$/.exec(videoId) ?? [];
  if (!episode) return undefined;
  const averageLength = files.reduce((sum, { length }) => sum + length, 0) / files.length;
  // Samples and extras may have the same number.
  const episodes = files.filter(({ length }) => length > averageLength / 10);
  for (const pattern of patternsFor(season, episode)) {
    const found = episodes.flatMap((file) => {
      const path = file.path.replaceAll('\\', '/').replace(/^[^/]*/, '');
      const nameAt = path.lastIndexOf('/') + 1;
      pattern.lastIndex = nameAt;
      const match = pattern.exec(path);
      // Episode 5 is "05 - Home" rather than "08 - 5 Days".
      return match ? [{ file, numbersBefore: path.slice(nameAt, match.index).match(/\d+/g)?.length ?? 0 }] : [];
    });
    found.sort((one, other) => one.numbersBefore - other.numbersBefore || other.file.length - one.file.length);
    if (found[0]) return found[0].file;
  }
  return undefined;
}
