import { StyleSheet, View } from 'react-native';
import { catalogService } from '#/addons/titles/catalogService';
import { getBackgroundUrl } from '#/cards/artwork/imageAddresses';
import { useLoaded } from '#/core/useLoaded';
import { RemoteImage } from '#/platform/pictures/RemoteImage';
import { useResponsiveLayout } from '#/ui/layout/useResponsiveLayout';
import { withAlpha } from '#/ui/theme/colors';
import { useThemeColors } from '#/ui/theme/useThemedStyles';
import type { PartyMedia } from '../partyProtocol';

/** The image is blurred at this size and then scaled up, so that large screens cost no more. */
const LOBBY_ART_LONG_SIDE_PX = 128;
const LOBBY_ART_BLUR_RADIUS = 10;
/** Keeps the blurred edges outside the window. */
const LOBBY_ART_COVER_SCALE = 1.12;
const LOBBY_ART_FADE_MS = 320;

const scrim = (color: string) =>
  `linear-gradient(to bottom, ${withAlpha(color, 0.8)} 45%, ${withAlpha(color, 0.88)} 100%)`;

export function LobbyBackdropArt({ media: { imdbId: id, type, poster } }: { media: PartyMedia }) {
  const { width, height } = useResponsiveLayout();
  const { darkBackground } = useThemeColors();
  const imdbId = /^tt\d+/.exec(id)?.[0];
  const meta = useLoaded(!imdbId && `${type}|${id}`, () => catalogService.getMetadata(type, id));
  const magnified = Math.max(width, height, 1) / LOBBY_ART_LONG_SIDE_PX;
  const transform = [{ scale: magnified * LOBBY_ART_COVER_SCALE }];
  return (
    <View style={styles.backdrop}>
      <RemoteImage
        uri={getBackgroundUrl({ background: meta?.background, imdbId, poster })}
        recyclingKey="lobby"
        transition={LOBBY_ART_FADE_MS}
        blurRadius={LOBBY_ART_BLUR_RADIUS}
        style={{ width: width / magnified, height: height / magnified, transform }}
      />
      <View style={[StyleSheet.absoluteFill, { backgroundImage: scrim(darkBackground) }]} />
    </View>
  );
}

const styles = StyleSheet.create({
  backdrop: {
    ...StyleSheet.absoluteFill,
    alignItems: 'center',
    justifyContent: 'center',
    overflow: 'hidden',
    pointerEvents: 'none',
  },
});
