import { type ReactNode, useState } from 'react';
import { StyleSheet, Text, View } from 'react-native';
import type { CatalogItem } from '#/addons/addonTypes';
import { getImdbId, getLogoUrl } from '#/cards/artwork/imageAddresses';
import { NimboImage } from '#/cards/artwork/NimboImage';
import { BADGE, BadgePlate } from '#/cards/badges/BadgePlate';
import { RatingCluster } from '#/cards/badges/RatingCluster';
import { peekCardLogo } from '#/cards/continueWatching/cardArt';
import { t } from '#/i18n/messages';
import { isRightToLeft } from '#/platform/device/locales';
import { NimboButton } from '#/ui/controls/NimboButton';
import { Info, Play } from '#/ui/icons/icons';
import { heroFrameStyle } from '#/ui/layout/heroFrameStyle';
import { mix, withAlpha } from '#/ui/theme/colors';
import { themed, useThemedStyles } from '#/ui/theme/useThemedStyles';
import type { EnrichEntry } from './hero/enrichCache';
import { heroBackgrounds } from './hero/heroArt';

export function compactHeroHeight(width: number, height: number): number {
  return Math.round(width > height ? Math.min(0.54 * height, 460) : Math.min(0.42 * height, 440));
}

interface CompactHeroProps {
  item: CatalogItem;
  height: number;
  contentMaxWidth: number;
  isLandscape: boolean;
  topInset: number;
  onInfo: (item: CatalogItem) => void;
  onPlay: (item: CatalogItem) => void;
  enrich: EnrichEntry | undefined;
  enrichPending: boolean;
  snow?: ReactNode;
}

const logoOf = (item: CatalogItem, enrich: EnrichEntry | undefined) =>
  peekCardLogo(getImdbId(item)) ?? (enrich?.logo || getLogoUrl(item));

/** The featured title at the top of Home on tablets. */
export function CompactHero(props: CompactHeroProps) {
  const { item, height, contentMaxWidth, isLandscape, topInset, onInfo, onPlay, enrich, enrichPending, snow } = props;
  const styles = useThemedStyles(themedStyles);
  // The logo is chosen on the title's first render, so that a later backend response doesn't visibly replace it.
  const [logo, setLogo] = useState({ id: item.id, uri: logoOf(item, enrich), failed: false });
  if (logo.id !== item.id) setLogo({ id: item.id, uri: logoOf(item, enrich), failed: false });
  const genres = item.genres?.slice(0, 2).join(' • ');
  const [background, ...otherBackgrounds] = heroBackgrounds(item);

  return (
    <View style={[styles.hero, { height }]}>
      <View style={styles.frame}>
        <NimboImage
          uri={background}
          fallbackUri={otherBackgrounds}
          recyclingKey={item.id}
          priority="high"
          placeholder={false}
          transition={200}
          contentPosition="center"
          style={StyleSheet.absoluteFill}
        />
      </View>
      {snow}
      <View
        style={[
          StyleSheet.absoluteFill,
          styles.scrim,
          isLandscape && styles.sideScrim,
          isRightToLeft() && styles.mirrored,
        ]}
      />
      <View
        style={[
          styles.content,
          { paddingTop: topInset },
          isLandscape ? styles.atSide : [styles.inMiddle, { maxWidth: contentMaxWidth }],
        ]}
      >
        <View role="heading" aria-level={1} style={[styles.heading, !isLandscape && styles.centredHeading]}>
          {logo.uri && !logo.failed ? (
            <NimboImage
              uri={logo.uri}
              aria-label={item.name}
              recyclingKey={item.id}
              contentFit="contain"
              contentPosition={isLandscape ? 'start bottom' : 'center'}
              placeholder={false}
              priority="high"
              transition={200}
              onFailed={() => setLogo((last) => ({ ...last, failed: true }))}
              style={styles.logo}
            />
          ) : (
            <Text numberOfLines={2} style={styles.name}>
              {item.name}
            </Text>
          )}
        </View>
        <View style={styles.plates}>
          <RatingCluster imdb={item.imdbRating} tmdb={enrich?.tmdb?.value} tmdbPending={enrichPending} />
          {[item.year, item.type === 'movie' ? t('Movie') : t('Series'), genres].map(
            (fact) =>
              !!fact && (
                <BadgePlate key={fact}>
                  <Text style={styles.fact}>{fact}</Text>
                </BadgePlate>
              ),
          )}
        </View>
        {!!item.description && (
          <Text numberOfLines={2} style={[styles.description, !isLandscape && styles.centred]}>
            {item.description}
          </Text>
        )}
        <View style={styles.buttons}>
          <NimboButton label={t('Play')} icon={Play} onPress={() => onPlay(item)} style={styles.button} />
          <NimboButton
            label={t('More info')}
            icon={Info}
            kind="secondary"
            onPress={() => onInfo(item)}
            style={styles.button}
          />
        </View>
      </View>
    </View>
  );
}

const fade = (color: string, direction: string, stops: readonly (readonly [opacity: number, at: number])[]) =>
  `linear-gradient(to ${direction}, ${stops.map(([opacity, at]) => `${withAlpha(color, opacity)} ${at}%`).join(', ')})`;

const themedStyles = themed((colors) => {
  const ground = colors.rootBackground;
  const fromBelow = fade(ground, 'top', [
    [1, 0],
    [0.86, 18],
    [0.66, 42],
    [0, 82],
  ]);
  const fromSide = fade(ground, 'right', [
    [0.86, 0],
    [0.62, 26],
    [0.2, 52],
    [0, 70],
  ]);
  return {
    hero: { justifyContent: 'flex-end', overflow: 'hidden' },
    // The placeholder's colour, until the image has loaded.
    frame: { ...heroFrameStyle, backgroundColor: mix('#ffffff', ground, 0.05) },
    scrim: { backgroundImage: fromBelow, pointerEvents: 'none' },
    mirrored: { transform: [{ scaleX: -1 }] },
    sideScrim: { backgroundImage: `${fromSide}, ${fromBelow}` },
    content: { width: '100%', gap: 12, paddingBottom: 24 },
    atSide: { maxWidth: 660, alignItems: 'flex-start', paddingHorizontal: 48 },
    inMiddle: { alignSelf: 'center', alignItems: 'center', paddingHorizontal: 28 },
    heading: { alignSelf: 'stretch', alignItems: 'flex-start' },
    centredHeading: { alignItems: 'center' },
    logo: { width: 320, maxWidth: '70%', height: 68 },
    name: {
      color: '#ffffff',
      fontSize: 34,
      lineHeight: 39,
      fontWeight: '800',
      textShadow: '0 2px 12px rgba(0, 0, 0, 0.55)',
    },
    plates: { flexDirection: 'row', flexWrap: 'wrap', alignItems: 'center', gap: 6 },
    fact: { color: '#ffffff', fontSize: BADGE.fontSize, fontWeight: BADGE.fontWeight },
    description: { maxWidth: 560, color: colors.textSecondary, fontSize: 14, lineHeight: 20 },
    // Room for the ellipsis of truncated text, which is drawn past the end of the line.
    centred: { paddingHorizontal: 12, textAlign: 'center' },
    buttons: { flexDirection: 'row', gap: 10, marginTop: 4 },
    button: { minWidth: 128 },
  };
});
