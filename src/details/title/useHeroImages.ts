import { use, useEffect, useState } from 'react';
import { heroBackdrop, heroFallbackBackdrop, heroLayerSource } from '#/browse/home/hero/heroArt';
import { useHeroArt } from '#/browse/home/hero/useHeroArt';
import { getBackgroundUrl, getLogoUrl } from '#/cards/artwork/imageAddresses';
import { peekCardLogo } from '#/cards/continueWatching/cardArt';
import { prefetchPicture } from '#/platform/pictures/RemoteImage';
import { ScreenVisibilityContext } from '#/platform/views/navigation/screenVisibility';
import { useDetailsLayout } from '../detailsLayout';
import type { TitleState } from './titleStore';

export interface HeroImages {
  picture: string | undefined;
  logo: string | undefined;
}

/** Chooses the hero's image and logo only once, since users would see a later replacement. */
export function useHeroImages(id: string, type: string, { phase, enrich, enrichPending }: TitleState): HeroImages {
  const { isTablet, pixelWidth } = useDetailsLayout();
  const art = useHeroArt(id, type, !isTablet, pixelWidth);
  const [picture, setPicture] = useState<string>();
  const [logo, setLogo] = useState<{ uri: string | undefined }>();

  if ('meta' in phase) {
    const own = heroBackdrop(getBackgroundUrl(phase.meta));
    const fallback = heroFallbackBackdrop({ own, enrich, enrichPending, pxWidth: pixelWidth });
    const { uri } = heroLayerSource({ wantsArt: true, art, backdrop: fallback.uri, backdropSettled: fallback.settled });
    if (!picture && uri) setPicture(uri);
    if (!logo) setLogo({ uri: peekCardLogo(id) ?? (enrich?.logo || getLogoUrl(phase.meta)) });
  }

  const wanted = picture ?? art.uri;
  const visibility = use(ScreenVisibilityContext);
  useEffect(() => (wanted ? prefetchPicture(wanted, visibility) : undefined), [wanted, visibility]);
  return { picture, logo: logo?.uri };
}
