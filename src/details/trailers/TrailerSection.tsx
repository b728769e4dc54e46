import { useEffect, useState } from 'react';
import { type StyleProp, View, type ViewStyle } from 'react-native';
import { useProfiles } from '#/account/ProfileProvider';
import { useLoaded } from '#/core/useLoaded';
import { onScrolledNear } from '#/platform/views/scrolling';
import { openTrailer, trailerMode } from '#/playback/trailers/trailerLauncher';
import { type Trailer, visibleTrailers } from '../about/detailsExtra';
import { TrailerRow } from './TrailerRow';

const PICTURES_AHEAD = 100;

interface TrailerSectionProps {
  trailers: readonly Trailer[];
  /** The page's scroll view. */
  scroller: unknown;
  style: StyleProp<ViewStyle>;
}

/** Shows the trailers that the profile may see and the device can play. */
export function TrailerSection({ trailers, scroller, style }: TrailerSectionProps) {
  const isKid = useProfiles((state) => state.activeProfile?.isKid ?? false);
  const [refused, setRefused] = useState<string[]>([]);
  const [row, setRow] = useState<unknown>(null);
  const [showPictures, setShowPictures] = useState(false);
  const visible = visibleTrailers(trailers, isKid, refused);
  const mode = useLoaded(visible.length > 0 ? 'mode' : null, trailerMode) ?? 'none';

  useEffect(() => {
    if (scroller && row && !showPictures)
      return onScrolledNear(scroller, row, PICTURES_AHEAD, () => setShowPictures(true));
  }, [scroller, row, showPictures]);

  if (mode === 'none') return null;
  const play = async (startKey: string) => {
    const keys = trailers.map(({ key }) => key);
    const failed = await openTrailer(mode, keys, startKey);
    if (failed.length > 0) setRefused((last) => [...last, ...failed]);
  };
  return (
    <View ref={setRow} style={style}>
      <TrailerRow trailers={visible} showPictures={showPictures} onPress={play} />
    </View>
  );
}
