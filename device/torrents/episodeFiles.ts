import { basename, parse } from 'node:path';

/** Matches checksums such as "[5C7B05E5]", "5.1", "x264", "10bit", "of 6", "AC3" and the "v2" of "05v2". */
const OTHER_NUMBERS =
  /\[[\da-f]{8}\]|(?<!\d)\d\.\d(?!\d)|\b[xh]\.?26\d|\d\d?-?bit|of.?\d+|(?<![a-z])(?:(?:e-?)?ac-?|mp)3(?!\d)|(?<=\d\W{0,2})v\d(?!\d)/g;

/** Lists a name's numbers, such as " s1 5 1080 " for "Show S01E05 [1080p]" and "Show 1x05 [1080p]". */
function numbersIn(name: string): string {
  const cleaned = name.toLowerCase().replace(OTHER_NUMBERS, ' ');
  // Also matches a Cyrillic "х".
  const numbers = cleaned.replace(/(\d{1,4})[xх](?=\d)/g, ' s$1 ').match(/(?<![a-z])s\d+|\d+/g) ?? [];
  return ` ${numbers.join(' ').replace(/(?<!\d)0+(?=\d)/g, '')} `;
}

/**
 * Finds an episode's file by name, in the torrent of a season or series. `videoId` ends with the season and the episode,
 * as in "tt0123456:1:5". In ids of anime, such as "kitsu:7442:5", there is no season, and only the episode can match.
 */
export function fileOfEpisode<File extends { path: string; length: number }>(
  files: File[],
  videoId = '',
): File | undefined {
  const [, season, episode] = /:(\d+):(\d+)$/.exec(videoId) ?? [];
  if (!season || !episode) return undefined;
  const averageLength = files.reduce((sum, { length }) => sum + length, 0) / files.length;
  const candidates = files
    // Samples and extras may have the same number.
    .filter(({ length }) => length > averageLength / 10)
    .sort((one, other) => other.length - one.length)
    .map((file) => {
      const { dir, name } = parse(file.path);
      return { file, name: numbersIn(name), folder: numbersIn(basename(dir)) };
    });
  const find = (numbers: string, among = candidates) => {
    const positionIn = ({ name }: { name: string }) => name.indexOf(` ${numbers} `);
    const found = among.filter((one) => positionIn(one) >= 0);
    // Episode 5 is "05 - Home" rather than "08 - 5 Days".
    return found.sort((one, other) => positionIn(one) - positionIn(other))[0]?.file;
  };
  const inSeasonFolder = candidates.filter(({ folder }) => folder.replace('s', '').includes(` ${season} `));
  return (
    find(`s${season} ${episode}`) ?? // "S01E05", "1x05"
    find(`${season} ${episode}`) ?? // "Season 1 Episode 5"
    find(episode, inSeasonFolder) ??
    find(`${episode} ${episode}`) ?? // "Area 5 - 05", since "Area 5 - 06" contains a 5 too
    find(episode) ??
    find(`${season}${episode.padStart(2, '0')}`) // "105"
  );
}
