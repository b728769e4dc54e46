import { memo, type ReactNode } from 'react';
import { Pressable, type StyleProp, StyleSheet, Text, useWindowDimensions, View, type ViewStyle } from 'react-native';
import type { AddonStream } from '#/addons/addonTypes';
import { inAppVideoId } from '#/addons/protocol/addonProtocolHelpers';
import { detectStreamType } from '#/addons/streams/streamType';
import { type BadgeRuleset, customBadgesFor } from '#/core/settings/values/badgeRules';
import { useStoreWhileVisible } from '#/core/useStoreWhileVisible';
import { t } from '#/i18n/messages';
import { useReducedMotion } from '#/platform/device/motion';
import { EnteringView, type Entrance } from '#/platform/views/MovingView';
import { classifyStreamSource } from '#/playback/session/streamKinds';
import type { Icon } from '#/ui/icons/drawnIcon';
import { ArrowUpRight, ExternalLink, Play, Users, X } from '#/ui/icons/icons';
import { TABLET_UI_SCALE } from '#/ui/layout/tabletUiScale';
import { mix, withAlpha } from '#/ui/theme/colors';
import { radius } from '#/ui/theme/layoutTokens';
import { motion } from '#/ui/theme/motion';
import { themed, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { CustomBadge, FormatBadges, FormatPill, pillStyles } from '../badges/FormatBadges';
import { offersP2p, p2pService, wasNoSharers } from '../p2p/p2pService';
import { getParsedStreamInfo, getStreamSearchText, type ResolutionBadge } from '../ranking/parsedStreamInfo';
import { isLanguageLine } from '../ranking/sourceCardText';
import { AddonLogo } from './AddonLogo';
import {
  ACTION_SIZE,
  CurrentPill,
  type CurrentPillTone,
  DownloadControl,
  type RowDownloadState,
  RowIcon,
} from './SourceRowActions';

export interface SourceRowProps {
  stream: AddonStream;
  /** Index in the list, for `onDownload`. */
  index: number;
  onPress: (stream: AddonStream, isCurrent: boolean) => void;
  /** Whether this source is selected or playing. */
  isCurrent?: boolean;
  currentLabel?: string;
  currentTone?: CurrentPillTone;
  badgeRuleset?: BadgeRuleset | null;
  /** Null hides the download button. */
  download?: RowDownloadState | null;
  onDownload?: (stream: AddonStream, index: number) => void;
  onOpenDownloads?: () => void;
  fadeIn?: boolean;
  containerStyle?: StyleProp<ViewStyle>;
  footer?: ReactNode;
  /** A warning under the tags. */
  statusNote?: string;
  best?: boolean;
  /** Hides the play icon, for lists in which every row would have one. */
  hidePlay?: boolean;
}

const FADE_IN: Entrance = { distance: 0, duration: 150, delay: 0, curve: motion.nimboEase };
const PADDING = 12;
const LOGO_SIZE = 26;
const ACTION_GAP = 8;

const TIER_COLORS: Record<ResolutionBadge, string> = {
  '4K': '#2fd08a',
  '1080p': '#5ea8ff',
  '720p': '#b08cff',
  '480p': '#f2b24a',
};

/** A source as a card: its quality, the add-on's text, format badges and the add-on's logo. */
export const SourceRow = memo(function SourceRow(props: SourceRowProps) {
  const { stream, index, isCurrent = false, download, statusNote } = props;
  const styles = useThemedStyles(themedStyles);
  const still = useReducedMotion();
  const { resBadge, fileSize, cardText, addonName, addonLogo } = getParsedStreamInfo(stream);
  const kind = classifyStreamSource(stream);
  const isTorrent = kind === 'magnet';
  const isExternal = kind === 'external' && !inAppVideoId(stream);
  const showsP2p = useStoreWhileVisible(p2pService.store, (state) => isTorrent && offersP2p(state));
  const noSharers = useStoreWhileVisible(p2pService.store, (state) => isTorrent && wasNoSharers(state, stream));
  const canDownload = !!download && kind === 'http' && detectStreamType(stream.url ?? '') === 'progressive';
  const color = resBadge ? TIER_COLORS[resBadge] : 'rgba(255,255,255,0.70)';
  const mark = isExternal ? ArrowUpRight : noSharers ? X : props.hidePlay ? null : Play;

  return (
    <EnteringView entrance={props.fadeIn && !still ? FADE_IN : null} style={props.containerStyle}>
      <Pressable
        role="button"
        testID="source-row"
        {...(isCurrent && { 'aria-current': true })}
        onPress={() => props.onPress(stream, isCurrent)}
        style={({ pressed }) => [
          styles.card,
          isCurrent ? styles.current : props.best && styles.best,
          pressed && styles.pressed,
          noSharers && styles.dimmed,
        ]}
      >
        <View style={styles.quality}>
          {resBadge && (
            <Text style={[styles.chip, { color, backgroundColor: withAlpha(color, 0.16) }]}>{resBadge}</Text>
          )}
          {fileSize && (
            <Text numberOfLines={1} style={[styles.size, { color }]}>
              {fileSize}
            </Text>
          )}
        </View>
        <View style={styles.details}>
          <Text numberOfLines={1} style={styles.head}>
            {cardText.head}
          </Text>
          {cardText.body.map((line, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: lines have no id
            <Text key={index} numberOfLines={isLanguageLine(line) ? 2 : 1} style={line ? styles.line : styles.gap}>
              {line}
            </Text>
          ))}
          <SourceTags stream={stream} badgeRuleset={props.badgeRuleset} showsP2p={showsP2p} isExternal={isExternal} />
          {noSharers && <Text style={styles.note}>{t('No peers found for this source.')}</Text>}
          {statusNote ? <Text style={[styles.note, styles.warning]}>{statusNote}</Text> : null}
          {props.footer}
        </View>
        <View style={styles.actions}>
          <View role="img" aria-label={addonName} style={styles.logo}>
            <AddonLogo logo={addonLogo} name={addonName} size={LOGO_SIZE} />
          </View>
          {canDownload && <View style={styles.downloadPlace} />}
          {isCurrent ? (
            <CurrentPill label={props.currentLabel ?? ''} tone={props.currentTone ?? 'accent'} />
          ) : (
            mark && <RowIcon icon={mark} />
          )}
        </View>
      </Pressable>
      {canDownload && (
        // Outside the card, since buttons can't be nested.
        <View style={styles.download}>
          <DownloadControl
            state={download}
            onPress={() => (download.kind === 'idle' ? props.onDownload?.(stream, index) : props.onOpenDownloads?.())}
          />
        </View>
      )}
    </EnteringView>
  );
});

interface SourceTagsProps extends Pick<SourceRowProps, 'stream' | 'badgeRuleset'> {
  showsP2p: boolean;
  isExternal: boolean;
}

function SourceTags({ stream, badgeRuleset, showsP2p, isExternal }: SourceTagsProps) {
  const info = getParsedStreamInfo(stream);
  const custom = badgeRuleset ? customBadgesFor(getStreamSearchText(stream), badgeRuleset) : null;
  // Height of two rows. Scaled here, since style sheets don't scale heights on tablets.
  const maxHeight = Math.round((14 + 30 * useWindowDimensions().fontScale) * TABLET_UI_SCALE);
  return (
    <View style={[tagStyles.tags, { maxHeight }]}>
      {showsP2p && <FormatPill label={t('P2P')} style={pillStyles.atmos} />}
      {isExternal && <IconTag icon={ExternalLink} label={t('External')} look={pillStyles.amber} />}
      {custom ? (
        // biome-ignore lint/suspicious/noArrayIndexKey: imported rules may share an id
        custom.map((rule, index) => <CustomBadge key={index} rule={rule} />)
      ) : (
        <FormatBadges info={info} />
      )}
      {info.seeds !== '' && <IconTag icon={Users} label={info.seeds} look={pillStyles.pill} />}
    </View>
  );
}

interface IconTagProps {
  icon: Icon;
  label: string;
  look: { color: string; backgroundColor: string };
}

function IconTag({ icon: TagIcon, label, look: { color, backgroundColor } }: IconTagProps) {
  return (
    <View style={[tagStyles.iconTag, { backgroundColor }]}>
      <TagIcon size={10} color={color} />
      <FormatPill label={label} style={[tagStyles.iconTagText, { color }]} />
    </View>
  );
}

const tagStyles = StyleSheet.create({
  tags: {
    flexDirection: 'row',
    flexWrap: 'wrap',
    alignItems: 'center',
    gap: 5,
    marginTop: 6,
    overflow: 'hidden',
  },
  iconTag: { flexDirection: 'row', alignItems: 'center', paddingStart: 7, borderRadius: radius.full },
  iconTagText: { paddingStart: 4, backgroundColor: 'transparent' },
});

const themedStyles = themed((colors) => ({
  card: {
    flexDirection: 'row',
    gap: 12,
    padding: PADDING,
    borderWidth: 1,
    borderColor: 'rgba(255,255,255,0.09)',
    borderRadius: radius.lg,
    outlineOffset: -2,
    // Has its own dark background, since the artwork behind may be bright.
    backgroundColor: withAlpha(colors.darkSurfaceLight, 0.72),
  },
  best: {
    borderColor: withAlpha(colors.primary, 0.55),
    backgroundColor: withAlpha(mix(colors.primary, colors.darkSurface, 0.12), 0.82),
  },
  current: { borderColor: colors.primary, backgroundColor: colors.primaryMuted },
  pressed: { opacity: 0.7 },
  dimmed: { opacity: 0.5 },
  quality: { width: 56, gap: 6 },
  chip: { borderRadius: radius.md, fontSize: 12.5, lineHeight: 26, fontWeight: '800', textAlign: 'center' },
  size: { fontSize: 11, fontWeight: '700', textAlign: 'center' },
  details: { flex: 1, minWidth: 0 },
  head: { marginBottom: 2, color: colors.text, fontSize: 14, lineHeight: 20, fontWeight: '700', textAlign: 'left' },
  line: { color: colors.textSecondary, fontSize: 12, lineHeight: 17, textAlign: 'left' },
  gap: { height: 5 },
  note: { marginTop: 6, color: colors.text, fontSize: 12, fontWeight: '600', textAlign: 'left' },
  warning: { color: colors.warning },
  actions: { alignItems: 'flex-end', gap: ACTION_GAP },
  logo: { width: ACTION_SIZE, alignItems: 'center' },
  downloadPlace: { height: ACTION_SIZE },
  download: { position: 'absolute', top: 1 + PADDING + LOGO_SIZE + ACTION_GAP, end: 1 + PADDING },
}));
