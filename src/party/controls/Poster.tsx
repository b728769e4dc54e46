import { getPosterSources } from '#/cards/artwork/imageAddresses';
import { NimboImage } from '#/cards/artwork/NimboImage';
import { radius } from '#/ui/theme/layoutTokens';

interface PosterProps {
  of: { poster?: string | null; imdbId?: string | null };
  width: number;
  fallbackLabel?: string;
}

export const Poster = ({ of, width, fallbackLabel }: PosterProps) => (
  <NimboImage
    {...getPosterSources(of)}
    transition={200}
    fallbackLabel={fallbackLabel}
    style={{ width, height: width * 1.5, padding: 0, borderRadius: radius.md, overflow: 'hidden' }}
  />
);
