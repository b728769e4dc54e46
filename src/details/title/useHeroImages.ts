import { use, useEffect, useState } from 'react';
import { heroBackgrounds, heroFallbackBackdrop, heroLayerSource } from '#/browse/home/hero/heroArt';
import { useBackdropWait } from '#/browse/home/hero/useBackdropWait';
import { useHeroArt } from '#/browse/home/hero/useHeroArt';
import { getLogoUrl } from '#/cards/artwork/imageAddresses';
import { peekCardLogo } from '#/cards/continueWatching/cardArt';
import { prefetchPicture } from '#/platform/pictures/RemoteImage';
import { ScreenVisibilityContext } from '#/platform/views/navigation/screenVisibility';
import { useDetailsLayout } from '../detailsLayout';
import type { TitleState } from './titleStore';

export interface HeroImages {
  picture: { uri: string; fallbackUri: string[] } | undefined;
  logo: string | undefined;
}

/** Chooses the hero's image and logo only once, since users would see a later replacement. */
export function useHeroImages(id: string, type: string, { phase, enrich, enrichPending }: TitleState): HeroImages {
  const { isTablet, pixelWidth } = useDetailsLayout();
  const art = useHeroArt(id, type, !isTablet, pixelWidth);
  const awaitsBackdrop = useBackdropWait(enrichPending);
  const [picture, setPicture] = useState<HeroImages['picture']>();
  const [logo, setLogo] = useState<{ uri: string | undefined }>();

  if ('meta' in phase) {
    const fallbackUri = heroBackgrounds(phase.meta);
    const fallback = heroFallbackBackdrop({
      own: fallbackUri[0],
      enrich,
      awaitsBackdrop,
      pxWidth: pixelWidth,
    });
    const { uri } = heroLayerSource({ wantsArt: true, art, backdrop: fallback.uri, backdropSettled: fallback.settled });
    if (!picture && uri) setPicture({ uri, fallbackUri });
    if (!logo) setLogo({ uri: peekCardLogo(id) ?? (enrich?.logo || getLogoUrl(phase.meta)) });
  }

  // Once the page is shown, it requests the picture itself.
  const wanted = phase.kind === 'shown' ? undefined : (picture?.uri ?? art.uri);
  const visibility = use(ScreenVisibilityContext);
  useEffect(() => (wanted ? prefetchPicture(wanted, visibility) : undefined), [wanted, visibility]);
  return { picture, logo: logo?.uri };
}
