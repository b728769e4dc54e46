import { useId } from 'react';
import { Defs, LinearGradient, Path, Rect, Stop, Svg } from 'react-native-svg';

interface MarkProps {
  height?: number;
}

const IMDB = { width: 575, height: 289.83 };
const TMDB = { width: 185.04, height: 133.4 };

const sizeOf = (box: typeof IMDB, height: number) => ({
  width: Math.round((height * box.width) / box.height),
  height,
  viewBox: `0 0 ${box.width} ${box.height}`,
});

const IMDB_LETTERS =
  'M84 56V234M146 234V82L199 196L252 82V234M317 76H346C384 76 396 92 396 124V166C396 198 384 214 346 214H317Z' +
  'M452 56V234M452 136C476 116 506 124 506 152V190C506 218 476 226 452 206';

export function ImdbLogo({ height = 16 }: MarkProps) {
  return (
    <Svg {...sizeOf(IMDB, height)} role="img" aria-label="IMDb">
      <Rect width={IMDB.width} height={IMDB.height} rx={44} fill="#f6c700" />
      <Path d={IMDB_LETTERS} fill="none" stroke="#000000" strokeWidth={38} strokeLinejoin="bevel" />
    </Svg>
  );
}

const TMDB_LETTERS =
  'M0 9H62M31 9V58M90 58V12L131 46L172 12V58' +
  'M9 84H44C62 84 70 90 70 104C70 118 62 124 44 124H9ZM104 84H146C170 84 170 104 146 104H104M146 104C174 104 174 124 146 124H104V75';

export function TmdbLogo({ height = 12 }: MarkProps) {
  const gradient = useId();
  return (
    <Svg {...sizeOf(TMDB, height)} role="img" aria-label="TMDB">
      <Defs>
        <LinearGradient id={gradient} gradientUnits="userSpaceOnUse" x1={0} y1={0} x2={TMDB.width} y2={0}>
          <Stop offset={0} stopColor="#90cea1" />
          <Stop offset={0.56} stopColor="#3cbec9" />
          <Stop offset={1} stopColor="#00b3e5" />
        </LinearGradient>
      </Defs>
      <Path d={TMDB_LETTERS} fill="none" stroke={`url(#${gradient})`} strokeWidth={18} />
    </Svg>
  );
}
