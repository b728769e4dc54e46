import { useId } from 'react';
import { StyleSheet, View } from 'react-native';
import { Defs, LinearGradient, Path, Stop, Svg } from 'react-native-svg';
import { flavorName } from '#/core/servers/mediaServerEntries';
import type { MediaServerFlavor } from '#/core/servers/mediaServerTypes';
import type { Icon } from '#/ui/icons/drawnIcon';

const JELLYFIN_RING =
  'M256 28C190 28-18 412 16 476s446 63 480 0S322 28 256 28Zm0 96c43 0 178 251 156 292s-290 42-312 0 113-292 156-292Z';
const JELLYFIN_CORE = 'M256 208c-22 0-90 126-79 147s147 21 158 0-57-147-79-147Z';
const EMBY_FRAME = 'M244 8l124 124 18-18 122 122-124 124 20 20-132 128-126-126-20 20L4 276l126-126-18-18Z';
const EMBY_PLAY = 'M204 160l164 96-164 96Z';

export function MediaServerLogo({ flavor, size = 28 }: { flavor: MediaServerFlavor; size?: number }) {
  const gradient = `logo${useId().replace(/\W/g, '')}`;
  return (
    <View role="img" aria-label={flavorName(flavor)} style={styles.logo}>
      {flavor === 'emby' ? (
        <Svg width={size} height={size} viewBox="0 0 512 512">
          <Path d={EMBY_FRAME} fill="#52b54b" />
          <Path d={EMBY_PLAY} fill="#fff" />
        </Svg>
      ) : (
        <Svg width={size} height={size} viewBox="0 0 512 512">
          <Defs>
            <LinearGradient id={gradient} gradientUnits="userSpaceOnUse" x1="110" y1="210" x2="496" y2="436">
              <Stop offset="0" stopColor="#aa5cc3" />
              <Stop offset="1" stopColor="#00a4dc" />
            </LinearGradient>
          </Defs>
          <Path d={JELLYFIN_RING} fillRule="evenodd" fill={`url(#${gradient})`} />
          <Path d={JELLYFIN_CORE} fill={`url(#${gradient})`} />
        </Svg>
      )}
    </View>
  );
}

const JellyfinRowIcon = () => <MediaServerLogo flavor="jellyfin" />;
const EmbyRowIcon = () => <MediaServerLogo flavor="emby" />;

export const ROW_ICONS: Record<MediaServerFlavor, Icon> = { jellyfin: JellyfinRowIcon, emby: EmbyRowIcon };

const styles = StyleSheet.create({ logo: { flexShrink: 0 } });
