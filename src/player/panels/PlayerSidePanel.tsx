import type { ReactNode } from 'react';
import { Pressable, ScrollView, Text, useWindowDimensions, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { t } from '#/i18n/messages';
import type { Icon } from '#/ui/icons/drawnIcon';
import { Circle, X } from '#/ui/icons/icons';
import { NimboOverlay } from '#/ui/overlay/NimboOverlay';
import { FitLabel } from '#/ui/text/FitLabel';
import { GLASS } from '#/ui/theme/glassTokens';
import { radius } from '#/ui/theme/layoutTokens';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { PanelChoice } from './PanelChoice';
import { PLAYER_SIDE_PANEL_GAP, playerSidePanelWidthFor } from './sidePanelSize';
import { useKeyboardHeight } from './useKeyboardHeight';

interface SidePanelOption {
  id: string;
  label: string;
  description?: string;
  icon?: Icon;
}

interface PlayerSidePanelProps {
  visible: boolean;
  onClose: () => void;
  title?: string;
  /** Name for screen readers, for a panel without a title. */
  'aria-label'?: string;
  subtitle?: string;
  titleAccessory?: ReactNode;
  headerActions?: ReactNode;
  /** Shown instead of `children`. */
  options?: readonly SidePanelOption[];
  selectedId?: string;
  onSelect?: (id: string) => void;
  footer?: ReactNode;
  scrimOpacity?: number;
  /** Rendered between the scrim and the panel. */
  backdrop?: ReactNode;
  /** Keeps the panel above the on-screen keyboard, with a smaller header. */
  avoidKeyboard?: boolean;
  /** Free space below the panel. */
  spaceBelow?: number;
  children?: ReactNode;
}

export const SIDE_PANEL_PADDING = 14;
const MAX_INLINE_FONT_SCALE = 1.25;
/** In a narrower panel, the header's actions get their own row, since their labels would be cut off. */
const MIN_INLINE_WIDTH = 260;

/** Side panel for everything that opens over the video, which keeps playing. */
export function PlayerSidePanel({
  visible,
  onClose,
  title,
  'aria-label': label = title,
  subtitle,
  titleAccessory,
  headerActions,
  options,
  selectedId,
  onSelect,
  footer,
  scrimOpacity = GLASS.playerScrimOpacity,
  backdrop,
  avoidKeyboard = false,
  spaceBelow = 0,
  children,
}: PlayerSidePanelProps) {
  const styles = useThemedStyles(themedStyles);
  const colors = useThemeColors();
  const { width, height, fontScale } = useWindowDimensions();
  const insets = useSafeAreaInsets();
  const keyboardHeight = useKeyboardHeight(avoidKeyboard && visible);
  const compact = keyboardHeight > 0;
  const edge = compact ? 4 : PLAYER_SIDE_PANEL_GAP;
  const panelWidth = playerSidePanelWidthFor(width, height);
  const actionsInline = fontScale <= MAX_INLINE_FONT_SCALE && panelWidth >= MIN_INLINE_WIDTH;

  return (
    <NimboOverlay
      visible={visible}
      onRequestClose={onClose}
      variant="panel"
      blurBehind={false}
      scrimColor="#000"
      scrimOpacity={scrimOpacity}
      backdrop={backdrop}
      aria-label={label}
      containerStyle={{
        paddingTop: edge + (compact ? 0 : insets.top),
        paddingBottom: edge + Math.max(insets.bottom, keyboardHeight, spaceBelow),
        paddingEnd: Math.max(insets.left, insets.right) + PLAYER_SIDE_PANEL_GAP,
        paddingStart: PLAYER_SIDE_PANEL_GAP,
      }}
      surfaceStyle={[styles.panel, compact && styles.compactPanel, { width: panelWidth }]}
    >
      <View style={[styles.header, Boolean(headerActions) && styles.centred, compact && styles.compactHeader]}>
        <View style={[styles.heading, title ? styles.titled : styles.whole]}>
          <View style={styles.titleRow}>
            {title ? (
              <FitLabel
                role="heading"
                maxLines={1}
                style={[styles.title, headerActions ? styles.sharedTitle : compact && styles.compactTitle]}
              >
                {title}
              </FitLabel>
            ) : null}
            {titleAccessory}
          </View>
          {subtitle && !compact ? (
            <Text numberOfLines={2} style={styles.subtitle}>
              {subtitle}
            </Text>
          ) : null}
        </View>
        {actionsInline && headerActions}
        <Pressable
          role="button"
          aria-label={t('Close')}
          hitSlop={8}
          onPress={onClose}
          style={[styles.close, compact && styles.compactClose]}
        >
          <X size={compact ? 14 : 17} color={colors.iconStrong} />
        </Pressable>
      </View>
      {!actionsInline && headerActions ? <View style={styles.actionsRow}>{headerActions}</View> : null}
      <View style={styles.body}>
        {options ? <OptionList options={options} selectedId={selectedId} onSelect={onSelect} /> : children}
      </View>
      {footer ? <View style={compact ? styles.compactFooter : styles.footer}>{footer}</View> : null}
    </NimboOverlay>
  );
}

function OptionList({
  options = [],
  selectedId,
  onSelect,
}: Pick<PlayerSidePanelProps, 'options' | 'selectedId' | 'onSelect'>) {
  const styles = useThemedStyles(themedStyles);
  const colors = useThemeColors();
  return (
    <ScrollView role="radiogroup" showsVerticalScrollIndicator={false}>
      {options.map(({ id, label, description, icon: OptionIcon = Circle }) => (
        <PanelChoice
          key={id}
          title={label}
          details={description ? [{ text: description }] : []}
          active={id === selectedId}
          onPress={() => onSelect?.(id)}
          leading={
            <View style={styles.plate}>
              <OptionIcon size={16} color={id === selectedId ? colors.primary : colors.textSecondary} />
            </View>
          }
        />
      ))}
    </ScrollView>
  );
}

const themedStyles = themed((colors) => ({
  panel: {
    padding: SIDE_PANEL_PADDING,
    borderRadius: radius.xl,
    borderWidth: 1,
    borderColor: colors.border,
    backgroundImage: `linear-gradient(to bottom, ${colors.playerPanelGradientTop} 0%, ${colors.playerPanelGradientBottom} 100%)`,
    overflow: 'hidden',
  },
  compactPanel: { paddingVertical: 8 },
  header: { flexDirection: 'row', alignItems: 'flex-start', gap: 8, marginBottom: 12 },
  centred: { alignItems: 'center' },
  compactHeader: { marginBottom: 4 },
  heading: { flexGrow: 1, flexShrink: 1, minHeight: 26, justifyContent: 'center', paddingStart: 4 },
  // The title gets the width that the controls beside it leave, but at least `flexBasis`.
  titled: { flexBasis: 116, flexShrink: 0 },
  whole: { flexShrink: 0 },
  titleRow: { flexDirection: 'row', alignItems: 'center', gap: 8, paddingVertical: 4 },
  title: { flexShrink: 1, color: colors.text, fontSize: 17, fontWeight: '800' },
  sharedTitle: { fontSize: 15 },
  compactTitle: { fontSize: 14 },
  subtitle: { color: colors.textSecondary, fontSize: 12, fontWeight: '500' },
  close: {
    width: 34,
    height: 34,
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: radius.full,
    backgroundColor: colors.popupButton,
  },
  compactClose: { width: 26, height: 26 },
  actionsRow: { flexDirection: 'row', marginBottom: 12 },
  body: { flex: 1 },
  footer: { marginTop: 10 },
  compactFooter: { marginTop: 4 },
  plate: {
    width: 32,
    height: 32,
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: radius.full,
    backgroundColor: colors.popupButton,
  },
}));
