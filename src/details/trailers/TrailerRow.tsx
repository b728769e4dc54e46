import { Text, View } from 'react-native';
import { VIDEO_SITE_IMAGE_BASE_URL } from '#/cards/artwork/imageHosts';
import { NimboImage } from '#/cards/artwork/NimboImage';
import { scaleForTablet } from '#/cards/artwork/scaleForTablet';
import { BADGE } from '#/cards/badges/BadgePlate';
import { CardStrip } from '#/cards/rows/CardStrip';
import { t } from '#/i18n/messages';
import { WIDE_HOVER_EFFECT } from '#/platform/views/viewStyles';
import { NimboPressable } from '#/ui/controls/NimboPressable';
import { Play } from '#/ui/icons/icons';
import { radius } from '#/ui/theme/layoutTokens';
import { themed, useThemedStyles } from '#/ui/theme/useThemedStyles';
import type { Trailer } from '../about/detailsExtra';
import { DetailsSectionTitle } from '../DetailsSectionTitle';
import { useDetailsLayout } from '../detailsLayout';

const PICTURE = { width: 240, height: 135 };
const ROW_HEIGHT = PICTURE.height + scaleForTablet(28);

interface TrailerRowProps {
  trailers: readonly Trailer[];
  /** If false, the row stays empty, at the same height. */
  showPictures: boolean;
  onPress: (key: string) => void;
}

export function TrailerRow({ trailers, showPictures, onPress }: TrailerRowProps) {
  const styles = useThemedStyles(themedStyles);
  const { edge } = useDetailsLayout();
  const title = t('Trailers');
  return (
    <>
      <DetailsSectionTitle title={title} style={{ paddingHorizontal: edge }} />
      <View style={{ height: ROW_HEIGHT }}>
        {showPictures && (
          <CardStrip
            title={title}
            items={trailers}
            keyOf={({ key }) => key}
            cardWidth={PICTURE.width}
            height={ROW_HEIGHT}
            pictureHeight={PICTURE.height}
            gap={12}
            edgePadding={edge}
            renderCard={({ key, name }) => (
              <NimboPressable
                {...WIDE_HOVER_EFFECT}
                role="button"
                aria-label={name || title}
                onPress={() => onPress(key)}
                style={styles.card}
              >
                <View style={styles.box}>
                  <NimboImage
                    uri={`${VIDEO_SITE_IMAGE_BASE_URL}/vi/${encodeURIComponent(key)}/mqdefault.jpg`}
                    transition={200}
                    style={PICTURE}
                  />
                  <View style={styles.badge}>
                    <Play size={13} color="#ffffff" />
                  </View>
                </View>
                <Text numberOfLines={1} style={styles.name}>
                  {name}
                </Text>
              </NimboPressable>
            )}
          />
        )}
      </View>
    </>
  );
}

const themedStyles = themed((colors) => ({
  card: { width: PICTURE.width, borderRadius: radius.md },
  box: { overflow: 'hidden', borderRadius: radius.md, backgroundColor: colors.cardBackground },
  badge: {
    position: 'absolute',
    start: 8,
    bottom: 8,
    width: 28,
    height: 28,
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: radius.full,
    backgroundColor: BADGE.bg,
  },
  name: { marginTop: 7, color: colors.text, fontSize: 13, lineHeight: 17, fontWeight: '600' },
}));
