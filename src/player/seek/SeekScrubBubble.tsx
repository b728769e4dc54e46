import { useState } from 'react';
import { StyleSheet, Text, View } from 'react-native';
import { formatPlayerTime } from '#/core/values/times';
import type { SeekThumbnail, ThumbAt } from '#/mediaservers/thumbnails/seekThumbnails';
import { RemoteImage } from '#/platform/pictures/RemoteImage';
import { radius } from '#/ui/theme/layoutTokens';
import { bubbleTravel } from './scrubMath';

const PICTURE = { width: 144, height: 81 };

interface SeekScrubBubbleProps {
  /** Whole seconds, so that thumbnails are looked up only when the shown time changes. */
  seconds: number;
  x: number;
  trackWidth: number;
  serverThumbAt: ThumbAt | undefined;
}

/** Shows the time and thumbnail for the finger's position on the seek track. */
export function SeekScrubBubble({ seconds, x, trackWidth, serverThumbAt }: SeekScrubBubbleProps) {
  const [width, setWidth] = useState(serverThumbAt ? PICTURE.width : 56);
  return (
    <View
      onLayout={(event) => setWidth(Math.round(event.nativeEvent.layout.width))}
      style={[styles.bubble, { transform: [{ translateX: bubbleTravel(trackWidth, width, x) }] }]}
    >
      {serverThumbAt && <ServerThumbView thumbnail={serverThumbAt(seconds * 1000)} />}
      <Text role="tooltip" style={styles.time}>
        {formatPlayerTime(seconds)}
      </Text>
    </View>
  );
}

function placeOf(thumbnail: SeekThumbnail) {
  if (thumbnail.kind === 'frame') return PICTURE;
  const { width, height } = PICTURE;
  const { cols, sheetRows, col, row } = thumbnail;
  return { width: width * cols, height: height * sheetRows, left: -col * width, top: -row * height };
}

function ServerThumbView({ thumbnail }: { thumbnail: SeekThumbnail | null }) {
  return (
    <View style={styles.picture}>
      {thumbnail && (
        <RemoteImage
          uri={thumbnail.uri}
          contentFit={thumbnail.kind === 'frame' ? 'cover' : 'fill'}
          style={[styles.sheet, placeOf(thumbnail)]}
        />
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  bubble: { position: 'absolute', left: 0, bottom: 38, alignItems: 'center', gap: 6 },
  picture: { ...PICTURE, borderRadius: radius.sm, backgroundColor: '#111', overflow: 'hidden' },
  sheet: { position: 'absolute' },
  time: {
    minWidth: 56,
    paddingHorizontal: 10,
    paddingVertical: 5,
    borderRadius: radius.full,
    backgroundColor: 'rgba(0, 0, 0, 0.78)',
    color: '#fff',
    fontSize: 14,
    fontWeight: '700',
    fontVariant: ['tabular-nums'],
    textAlign: 'center',
  },
});
