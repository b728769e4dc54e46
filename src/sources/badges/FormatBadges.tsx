import { useState } from 'react';
import { type StyleProp, StyleSheet, Text, type TextStyle } from 'react-native';
import type { BadgeRule } from '#/core/settings/values/badgeRules';
import { clamp } from '#/core/values/numbers';
import { t } from '#/i18n/messages';
import { RemoteImage } from '#/platform/pictures/RemoteImage';
import { colors } from '#/ui/theme/colors';
import { radius } from '#/ui/theme/layoutTokens';
import type { ParsedStreamInfo } from '../ranking/parsedStreamInfo';

const PICTURE_HEIGHT = 18;
const DEFAULT_BORDER = 'rgba(255,255,255,0.24)';

export function FormatPill({ label, style }: { label: string; style?: StyleProp<TextStyle> }) {
  return (
    <Text numberOfLines={1} style={[pillStyles.pill, style]}>
      {label}
    </Text>
  );
}

/** Badges for a source's video and audio formats. */
export function FormatBadges({ info }: { info: ParsedStreamInfo }) {
  const { hasDolbyVision, hasHDR10Plus, hasHDR10, hasHLG, hasAtmos } = info;
  const hasNamedHdr = hasDolbyVision || hasHDR10Plus || hasHDR10 || hasHLG;
  const badges: [label: string | false | null, style?: TextStyle][] = [
    [info.source, info.isJunk ? pillStyles.junk : pillStyles.amber],
    [info.isRemux && t('Remux'), pillStyles.amber],
    [hasDolbyVision && 'Dolby Vision', pillStyles.dolbyVision],
    [hasHDR10Plus && 'HDR10+', pillStyles.amber],
    [hasHDR10 && t('HDR10'), pillStyles.amber],
    [hasHLG && t('HLG'), pillStyles.hlg],
    [info.isHDR && !hasNamedHdr && t('HDR'), pillStyles.amber],
    [hasAtmos && 'Atmos', pillStyles.atmos],
    [info.videoCodec],
    [!hasAtmos && info.audioCodec],
    [info.audioChannels],
  ];
  return badges
    .flatMap(([label, style]) => (label ? [{ label, style }] : []))
    .map((badge, index) => (
      // biome-ignore lint/suspicious/noArrayIndexKey: a recycled row reuses its pills' views
      <FormatPill key={index} {...badge} />
    ));
}

/** Aspect ratios of the badge images that have loaded, by URL. */
const pictureRatios = new Map<string, number>();

function customLook({ tagStyle, tagColor, textColor, borderColor }: BadgeRule): StyleProp<TextStyle> {
  if (tagStyle === 'outlined') {
    const color = textColor ?? tagColor ?? colors.textSecondary;
    return [
      pillStyles.bordered,
      { backgroundColor: 'transparent', color, borderColor: borderColor ?? tagColor ?? DEFAULT_BORDER },
    ];
  }
  return [
    { backgroundColor: tagColor ?? 'rgba(255,255,255,0.08)', color: textColor ?? '#fff' },
    tagStyle === 'filled_bordered' && [pillStyles.bordered, { borderColor: borderColor ?? DEFAULT_BORDER }],
  ];
}

/** A custom badge: its image, or a pill with its name. */
export function CustomBadge({ rule }: { rule: BadgeRule }) {
  const uri = /^https:\/\//i.test(rule.imageURL ?? '') ? rule.imageURL : undefined;
  return uri ? (
    <BadgePicture key={uri} uri={uri} rule={rule} />
  ) : (
    <FormatPill label={rule.name} style={customLook(rule)} />
  );
}

function BadgePicture({ uri, rule }: { uri: string; rule: BadgeRule }) {
  const [ratio, setRatio] = useState(() => pictureRatios.get(uri));
  const [hasFailed, setFailed] = useState(false);
  if (hasFailed) return <FormatPill label={rule.name} style={customLook(rule)} />;
  return (
    <RemoteImage
      uri={uri}
      aria-label={rule.name}
      contentFit="contain"
      style={{ height: PICTURE_HEIGHT, width: ratio ? clamp(Math.round(PICTURE_HEIGHT * ratio), 18, 90) : 46 }}
      onError={() => setFailed(true)}
      onLoad={({ source: { width, height } }) => {
        if (width <= 0 || height <= 0) return;
        pictureRatios.set(uri, width / height);
        setRatio(width / height);
      }}
    />
  );
}

export const pillStyles = StyleSheet.create({
  pill: {
    paddingHorizontal: 7,
    paddingVertical: 2,
    borderRadius: radius.full,
    backgroundColor: 'rgba(255,255,255,0.08)',
    color: '#c6c8cd',
    fontSize: 10,
    lineHeight: 15,
    fontWeight: '700',
    letterSpacing: 0.2,
  },
  bordered: { borderWidth: 1, paddingHorizontal: 6, paddingVertical: 1 },
  amber: { backgroundColor: 'rgba(245,158,11,0.12)', color: '#fbbf24' },
  junk: { backgroundColor: 'rgba(239,68,68,0.16)', color: '#fca5a5' },
  dolbyVision: { backgroundColor: 'rgba(139,92,246,0.14)', color: '#c4b5fd' },
  hlg: { backgroundColor: 'rgba(52,211,153,0.12)', color: '#34d399' },
  atmos: { backgroundColor: 'rgba(59,130,246,0.14)', color: '#93c5fd' },
});
