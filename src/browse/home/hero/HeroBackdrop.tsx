import { useEffect, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import Animated, { type SharedValue, useAnimatedStyle } from 'react-native-reanimated';
import type { CatalogItem } from '#/addons/addonTypes';
import { getImdbId } from '#/cards/artwork/imageAddresses';
import { NimboImage } from '#/cards/artwork/NimboImage';
import { cardKey } from '#/cards/rows/MediaCardComponent';
import { transition } from '#/platform/views/transitions';
import { motion } from '#/ui/theme/motion';
import type { EnrichEntry } from './enrichCache';
import { heroBackgrounds, heroFallbackBackdrop, heroLayerSource, peekHeroArtUri } from './heroArt';
import { heroLayerStyle } from './heroLayers';
import { useHeroArt } from './useHeroArt';

/** After this time the image fades in, even if it hasn't loaded yet. */
const REVEAL_MS = 1200;

interface HeroBackdropProps {
  item: CatalogItem;
  index: number;
  len: number;
  position: SharedValue<number>;
  drift: number;
  overscanX: number;
  overscanY: number;
  wantsArt: boolean;
  /** Whether the title's poster may be looked up on the network. Otherwise only a cached one is used. */
  lookup: boolean;
  isActive: boolean;
  pxWidth: number;
  /** Called once the image has loaded or failed. */
  onSettled: (key: string, uri: string) => void;
  enrichEntry: EnrichEntry | undefined;
  /** Whether to wait for the backend's backdrop. */
  awaitsBackdrop: boolean;
}

type SourceProps = Pick<
  HeroBackdropProps,
  'item' | 'wantsArt' | 'lookup' | 'pxWidth' | 'enrichEntry' | 'awaitsBackdrop'
>;

interface Picture {
  uri: string | null;
  fallbackUri: string[];
}

/** Keeps the first settled image, since a late, better one would visibly replace it. */
function usePicture(props: SourceProps): Picture | undefined {
  const { item, wantsArt, lookup, pxWidth, enrichEntry, awaitsBackdrop } = props;
  const imdbId = getImdbId(item);
  const asked = useHeroArt(imdbId, item.type ?? 'movie', wantsArt && lookup, pxWidth);
  const atHand = wantsArt && !lookup ? peekHeroArtUri(imdbId, pxWidth) : undefined;
  const backgrounds = heroBackgrounds(item);
  const backdrop = heroFallbackBackdrop({
    own: backgrounds[0],
    enrich: enrichEntry,
    awaitsBackdrop,
    pxWidth,
  });
  const source = heroLayerSource({
    wantsArt,
    art: lookup ? asked : { uri: atHand, settled: true },
    backdrop: backdrop.uri,
    backdropSettled: backdrop.settled,
  });
  const [chosen, setChosen] = useState<Picture & { wantsArt: boolean }>();
  const isChosen = chosen?.wantsArt === wantsArt;
  if (!isChosen && source.settled) setChosen({ uri: source.uri ?? null, fallbackUri: backgrounds, wantsArt });
  return isChosen ? chosen : undefined;
}

/** The image of one slide, which follows the carousel's `position` in every frame. */
export function HeroBackdrop(props: HeroBackdropProps) {
  const { item, index, len, position, drift, overscanX, overscanY, isActive, onSettled } = props;
  const { uri, fallbackUri } = usePicture(props) ?? {};
  const [revealed, setRevealed] = useState<string>();
  // Fixed, because a change of priority would request the image again.
  const [priority] = useState<'high' | 'normal'>(isActive ? 'high' : 'normal');

  const look = useAnimatedStyle(() => {
    const { opacity, shift, scale } = heroLayerStyle(index, position.get(), len);
    return { opacity, transform: [{ translateX: shift * drift }, { scale }] };
  });

  useEffect(() => {
    if (!uri) return;
    const timer = setTimeout(() => setRevealed(uri), REVEAL_MS);
    return () => clearTimeout(timer);
  }, [uri]);

  if (!uri) return null;
  const settle = (loadedUri: string) => {
    setRevealed(uri);
    onSettled(cardKey(item), loadedUri);
  };
  const place = { top: -overscanY, right: -overscanX, bottom: -overscanY, left: -overscanX };
  return (
    <Animated.View style={[styles.layer, place, look]}>
      <View style={[StyleSheet.absoluteFill, styles.picture, revealed === uri && styles.revealed]}>
        <NimboImage
          uri={uri}
          fallbackUri={fallbackUri}
          placeholder={false}
          priority={priority}
          onLoad={({ source }) => settle(source.url)}
          onFailed={() => settle(uri)}
          style={StyleSheet.absoluteFill}
        />
      </View>
    </Animated.View>
  );
}

const styles = StyleSheet.create({
  layer: { position: 'absolute', pointerEvents: 'none' },
  picture: { opacity: 0, ...transition(motion.durations.base, { opacity: motion.nimboEase }) },
  revealed: { opacity: 1 },
});
