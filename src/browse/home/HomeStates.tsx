import type { ReactNode } from 'react';
import { StyleSheet, Text, View } from 'react-native';
import { drawnUnits } from '#/cards/artwork/drawnUnits';
import { MEDIA_ROW_EDGE, MEDIA_ROW_GAP, mediaCardSize } from '#/cards/rows/mediaCardSize';
import { useCardLayout } from '#/cards/useCardLayout';
import { t } from '#/i18n/messages';
import { NimboButton } from '#/ui/controls/NimboButton';
import type { Icon } from '#/ui/icons/drawnIcon';
import { Layers, WifiOff } from '#/ui/icons/icons';
import { useResponsiveLayout } from '#/ui/layout/useResponsiveLayout';
import { LoadingHeroBase } from '#/ui/motion/LoadingHeroBase';
import { NimboAurora } from '#/ui/motion/NimboAurora';
import { NimboIn } from '#/ui/motion/NimboIn';
import { NimboSkeleton } from '#/ui/motion/skeletons';
import { useRootNavigation } from '#/ui/navigation/routes';
import { radius } from '#/ui/theme/layoutTokens';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { compactHeroHeight } from './CompactHero';
import { heroGeometry } from './hero/heroLayers';
import { homeRowWidth } from './homeRowWidth';

interface NoticeProps {
  icon: Icon;
  title: string;
  text: string;
  children: ReactNode;
}

function Notice({ icon: NoticeIcon, title, text, children }: NoticeProps) {
  const styles = useThemedStyles(themedStyles);
  const { primary } = useThemeColors();
  return (
    <View style={styles.screen}>
      <NimboAurora intensity={0.7} />
      <NimboIn style={styles.notice}>
        <View style={styles.mark}>
          <NoticeIcon size={28} color={primary} />
        </View>
        <Text role="heading" style={styles.title}>
          {title}
        </Text>
        <Text style={styles.text}>{text}</Text>
        {children}
      </NimboIn>
    </View>
  );
}

/** There is nothing to show, and nobody who could be asked. */
export function HomeFailure({ onRetry }: { onRetry: () => void }) {
  return (
    <Notice icon={WifiOff} title={t('~8hrvoe')} text={t('~fqfxw')}>
      <NimboButton label={t('~1wqs76t')} onPress={onRetry} style={plain.button} />
    </Notice>
  );
}

/** Everything on Home comes from add-ons, and none is installed. */
export function HomeWithoutAddons() {
  const navigation = useRootNavigation();
  return (
    <Notice icon={Layers} title={t('~7xrm57')} text={t('~10eufc3')}>
      <NimboButton
        label={t('~1cqq23a')}
        onPress={() => navigation.navigate('Addons', { focusAdd: true })}
        style={plain.button}
      />
    </Notice>
  );
}

/** The hero and the first rows while they load, as large as they will be: nothing jumps when they come. */
export function HomeSkeleton() {
  const styles = useThemedStyles(themedStyles);
  const { darkBackground } = useThemeColors();
  const layout = useResponsiveLayout();
  const { width, height, isTablet } = layout;
  const rowWidth = homeRowWidth(layout);
  const card = mediaCardSize(useCardLayout(), 'poster');
  const shown = Math.ceil(rowWidth / (card.width + drawnUnits(MEDIA_ROW_GAP)));
  const posters = (
    <View style={styles.posters}>
      {[...Array(shown).keys()].map((place) => (
        <NimboSkeleton key={place} {...card} borderRadius={radius.md} style={styles.poster} />
      ))}
    </View>
  );
  return (
    <View role="progressbar" aria-label={t('~1xlvc4w')} style={styles.screen}>
      <NimboIn distance={10}>
        <LoadingHeroBase
          height={isTablet ? compactHeroHeight(width, height) : heroGeometry(width, height).height}
          background={darkBackground}
        />
        <View style={[styles.rows, { maxWidth: rowWidth }]}>
          <NimboSkeleton width={132} height={16} borderRadius={radius.sm} />
          {posters}
          <NimboSkeleton width={172} height={16} borderRadius={radius.sm} style={styles.later} />
          {posters}
        </View>
      </NimboIn>
      <NimboAurora intensity={0.7} />
    </View>
  );
}

const plain = StyleSheet.create({ button: { minWidth: 160, marginTop: 8 } });

const themedStyles = themed((colors) => ({
  screen: { flex: 1, overflow: 'hidden' },
  notice: {
    flex: 1,
    alignItems: 'center',
    justifyContent: 'center',
    gap: 12,
    paddingHorizontal: 32,
    paddingBottom: 72,
  },
  mark: {
    alignItems: 'center',
    justifyContent: 'center',
    width: 64,
    height: 64,
    marginBottom: 6,
    borderRadius: radius.full,
    backgroundColor: colors.primaryMuted,
  },
  title: { color: colors.text, fontSize: 21, fontWeight: '800', textAlign: 'center' },
  text: { maxWidth: 300, color: colors.textSecondary, fontSize: 15, lineHeight: 22, textAlign: 'center' },
  rows: { width: '100%', alignSelf: 'center', paddingTop: 4, paddingHorizontal: MEDIA_ROW_EDGE },
  posters: { flexDirection: 'row', columnGap: MEDIA_ROW_GAP, marginTop: 16 },
  poster: { flexShrink: 0 },
  later: { marginTop: 84 },
}));
