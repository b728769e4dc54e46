import { useEffect, useState } from 'react';
import { Text, useWindowDimensions, View } from 'react-native';
import type { EdgeInsets } from 'react-native-safe-area-context';
import type { CatalogItem } from '#/addons/addonTypes';
import { getImdbId, getLogoUrl } from '#/cards/artwork/imageAddresses';
import { NimboImage } from '#/cards/artwork/NimboImage';
import { BADGE, BadgePlate, type BlurSource } from '#/cards/badges/BadgePlate';
import { RatingCluster } from '#/cards/badges/RatingCluster';
import { peekCardLogo } from '#/cards/continueWatching/cardArt';
import { cardKey } from '#/cards/rows/MediaCardComponent';
import { t } from '#/i18n/messages';
import { transition } from '#/platform/views/transitions';
import { NimboPressable } from '#/ui/controls/NimboPressable';
import { Info } from '#/ui/icons/icons';
import { radius } from '#/ui/theme/layoutTokens';
import { motion } from '#/ui/theme/motion';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';
import type { EnrichEntries, EnrichEntry } from './enrichCache';
import { heroHeightFor } from './heroLayers';

/** How long the texts wait for the logo and the image to load. */
const LOGO_WAIT_MS = 500;
const PICTURE_WAIT_MS = 1500;
/** Height that the description can't use: the other texts, and the part of the image that stays visible above them. */
const OTHER_TEXTS = 244;

interface HeroInfoProps {
  item: CatalogItem;
  insets: EdgeInsets;
  onPress: (item: CatalogItem) => void;
  enrich: EnrichEntries;
  enrichPending: boolean;
  /** Returns the URL, size and position of a slide's image, for the blurred copy of it behind the badges' text. */
  frost: (uri: string) => BlurSource;
  /** URL of each slide's image that has loaded or failed, by card key. */
  settledPictures: Readonly<Record<string, string>>;
}

/** The title's details over the carousel's image. Fades out before it shows another title. */
export function HeroInfo({ item, settledPictures, enrich, ...block }: HeroInfoProps) {
  const [shown, setShown] = useState(item);
  const [failedLogo, setFailedLogo] = useState<string>();
  const [logos] = useState(() => new Map<string, string | undefined>());
  const key = cardKey(shown);
  const isCurrent = key === cardKey(item);

  useEffect(() => {
    if (isCurrent) return;
    const timer = setTimeout(() => setShown(item), motion.durations.fast);
    return () => clearTimeout(timer);
  }, [isCurrent, item]);

  const current = isCurrent ? item : shown;
  const imdbId = getImdbId(current);
  return (
    <TitleBlock
      key={key}
      {...block}
      item={current}
      isCurrent={isCurrent}
      enrichEntry={imdbId ? enrich[imdbId] : undefined}
      picture={settledPictures[key]}
      logos={logos}
      hasFailedLogo={failedLogo === key}
      onLogoFailed={() => setFailedLogo(key)}
    />
  );
}

/** Called once per slide. A better logo that arrives later is used at the next start. */
function logoOf(item: CatalogItem, enrichEntry: EnrichEntry | undefined): string | undefined {
  return peekCardLogo(getImdbId(item)) ?? (enrichEntry?.logo || getLogoUrl(item));
}

function useLater(ms: number): boolean {
  const [isLater, setLater] = useState(false);
  useEffect(() => {
    const timer = setTimeout(() => setLater(true), ms);
    return () => clearTimeout(timer);
  }, [ms]);
  return isLater;
}

interface TitleBlockProps extends Omit<HeroInfoProps, 'enrich' | 'settledPictures'> {
  isCurrent: boolean;
  enrichEntry: EnrichEntry | undefined;
  picture: string | undefined;
  logos: Map<string, string | undefined>;
  hasFailedLogo: boolean;
  onLogoFailed: () => void;
}

function TitleBlock(props: TitleBlockProps) {
  const { item, insets, isCurrent, enrichEntry, enrichPending, picture, frost, logos, hasFailedLogo } = props;
  const styles = useThemedStyles(themedStyles);
  const { text } = useThemeColors();
  const window = useWindowDimensions();
  const [logo] = useState(() => {
    const key = cardKey(item);
    if (!logos.has(key)) logos.set(key, logoOf(item, enrichEntry));
    return logos.get(key);
  });
  const [isLogoSettled, setLogoSettled] = useState(false);
  const isLogoLate = useLater(LOGO_WAIT_MS);
  const isPictureLate = useLater(PICTURE_WAIT_MS);
  const hasLogo = !!logo && !hasFailedLogo;
  const isReady = (!hasLogo || isLogoSettled || isLogoLate) && (picture !== undefined || isPictureLate);
  const isVisible = isCurrent && isReady;
  const blurSource = isVisible && picture ? frost(picture) : undefined;
  // Low windows have less room for the description, or none.
  const lines = Math.min(3, Math.floor((heroHeightFor(window.height) - OTHER_TEXTS) / 20));
  const genres = item.genres?.slice(0, 2).join(' • ');

  return (
    <View
      aria-hidden={!isVisible}
      style={[
        styles.block,
        { paddingBottom: Math.max(insets.bottom + 20, 24) },
        isVisible ? styles.visible : styles.hidden,
      ]}
    >
      <View role="heading" aria-level={1} style={styles.heading}>
        {hasLogo ? (
          <NimboImage
            uri={logo}
            aria-label={item.name}
            contentFit="contain"
            placeholder={false}
            priority="high"
            onLoad={() => setLogoSettled(true)}
            onFailed={props.onLogoFailed}
            style={{ width: Math.min(0.65 * window.width, 300), height: 76 }}
          />
        ) : (
          <Text numberOfLines={2} style={[styles.name, window.height < 700 && styles.smallName]}>
            {item.name}
          </Text>
        )}
      </View>
      <View style={styles.plates}>
        <RatingCluster
          imdb={item.imdbRating}
          tmdb={enrichEntry?.tmdb?.value}
          tmdbPending={enrichPending}
          blurSource={blurSource}
        />
        {[item.year, item.type === 'movie' ? t('Movie') : t('Series'), genres].map(
          (fact) =>
            !!fact && (
              <BadgePlate key={fact} blurSource={blurSource}>
                <Text style={styles.fact}>{fact}</Text>
              </BadgePlate>
            ),
        )}
      </View>
      {!!item.description && lines > 0 && (
        <Text numberOfLines={lines} style={styles.description}>
          {item.description}
        </Text>
      )}
      <NimboPressable role="button" onPress={() => props.onPress(item)} style={styles.more}>
        <Info size={17} color={text} />
        <Text style={styles.moreLabel}>{t('More info')}</Text>
      </NimboPressable>
    </View>
  );
}

const fading = (duration: number) => transition(duration, { opacity: motion.nimboEase });

const themedStyles = themed((colors) => ({
  block: { position: 'absolute', right: 0, bottom: 0, left: 0, alignItems: 'center', paddingHorizontal: 12, gap: 12 },
  visible: { opacity: 1, ...fading(motion.durations.base) },
  hidden: { opacity: 0, pointerEvents: 'none', ...fading(motion.durations.fast) },
  // Otherwise a long word would overflow on both sides.
  heading: { maxWidth: '100%' },
  name: {
    // Room for the ellipsis of a truncated name.
    paddingHorizontal: 16,
    color: '#ffffff',
    fontSize: 30,
    lineHeight: 35,
    fontWeight: '800',
    textAlign: 'center',
    textShadow: '0 2px 12px rgba(0, 0, 0, 0.55)',
  },
  smallName: { fontSize: 26, lineHeight: 31 },
  plates: {
    flexDirection: 'row',
    flexWrap: 'wrap',
    paddingHorizontal: 12,
    alignItems: 'center',
    justifyContent: 'center',
    gap: 6,
  },
  fact: { color: '#ffffff', fontSize: BADGE.fontSize, fontWeight: BADGE.fontWeight },
  description: {
    // Without a width, a single-line description would overflow on both sides.
    width: '100%',
    maxWidth: 464,
    // Room for the ellipsis of truncated text, which is drawn past the end of the line.
    paddingHorizontal: 12,
    color: colors.textSecondary,
    fontSize: 14,
    lineHeight: 20,
    textAlign: 'center',
  },
  more: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: 8,
    height: 44,
    marginTop: 4,
    paddingHorizontal: 22,
    borderRadius: radius.full,
    backgroundColor: colors.buttonSlate,
  },
  moreLabel: { color: colors.text, fontSize: 15, fontWeight: '700' },
}));
