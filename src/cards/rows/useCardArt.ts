import { useState } from 'react';
import type { CatalogItem } from '#/addons/addonTypes';
import { type CardFit, cardArtFor, cardFit, fitForImage, type PosterShape, usesImageFit } from '#/ui/layout/cardShape';
import { getPosterSources, normalizeRemoteImageUrl, type PosterSources } from '../artwork/imageAddresses';
import type { ImageLoadEvent } from '../artwork/NimboImage';

interface CardPicture extends PosterSources {
  contentFit: CardFit;
  onLoad: ((event: ImageLoadEvent) => void) | undefined;
}

function sourcesFor(item: CatalogItem, url: string | undefined): PosterSources {
  const posters = getPosterSources(item);
  const isBackground = url !== undefined && url === item.background && url !== item.poster;
  return isBackground ? { uri: normalizeRemoteImageUrl(url), fallbackUri: posters.uri } : posters;
}

/** Image props for a title's card in a row or grid of the given shape, to be spread onto a `NimboImage`. */
export function useCardArt(item: CatalogItem, rowShape: PosterShape): CardPicture {
  const { url, shape } = cardArtFor(item, rowShape);
  const fit = cardFit(shape, rowShape);
  // Resets the measured fit when the card shows another title.
  const key = `${item.type}-${item.id}-${rowShape}`;
  const [seen, setSeen] = useState<{ key: string; fit: CardFit } | null>(null);
  const sources = sourcesFor(item, url);
  if (!usesImageFit(item.type, rowShape)) return { ...sources, contentFit: fit, onLoad: undefined };

  const shown = seen?.key === key ? seen.fit : fit;
  const onLoad = ({ source }: ImageLoadEvent) => {
    const better = fitForImage(rowShape, source.width, source.height, fit);
    if (better !== shown) setSeen({ key, fit: better });
  };
  return { ...sources, contentFit: shown, onLoad };
}
