import { type ReactNode, useState } from 'react';
import { type ColorValue, Pressable, StyleSheet, Text, View } from 'react-native';
import { t } from '#/i18n/messages';
import { useClippedText } from '#/platform/views/text/clippedText';
import { KinzoSwitch } from '#/ui/controls/KinzoSwitch';
import { useDialog } from '#/ui/dialogs/DialogProvider';
import type { Icon } from '#/ui/icons/drawnIcon';
import { ChevronRight, Info } from '#/ui/icons/icons';
import { FitLabel } from '#/ui/text/FitLabel';
import { radius } from '#/ui/theme/layoutTokens';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';

export interface RowProps {
  icon: Icon;
  iconColor?: ColorValue;
  /** No tile behind the icon, for logos with their own background. */
  bareIcon?: boolean;
  label: string;
  sublabel?: string;
  /** Maximum number of lines. If the text is cut off, a button shows it in a dialog. */
  sublabelLines?: number;
  sublabelColor?: string;
  /** Longer text for that dialog, instead of `sublabel`. The row then always has the button. */
  info?: string;
  valueText?: string;
  onPress?: () => void;
  /** A control that replaces the value and the arrow. */
  right?: ReactNode;
  badge?: ReactNode;
  /** Accessible text for the badge. */
  badgeLabel?: string;
  /** Last row of its card, without a divider. */
  last?: boolean;
}

export function Row({
  icon: RowIcon,
  iconColor,
  bareIcon = false,
  label,
  sublabel,
  sublabelLines = 1,
  sublabelColor,
  info,
  valueText,
  onPress,
  right,
  badge,
  badgeLabel,
  last = false,
}: RowProps) {
  const styles = useThemedStyles(themedStyles);
  const { primary, textMuted } = useThemeColors();
  const [isPressed, setPressed] = useState(false);
  const showsValue = right === undefined && (valueText !== undefined || onPress !== undefined);
  return (
    <View>
      <View style={[styles.row, isPressed && styles.pressed]}>
        {onPress && (
          // A sibling behind the texts, so that the row's other controls aren't nested inside a button.
          <Pressable
            role="button"
            aria-label={[label, badgeLabel, valueText, sublabel].filter(Boolean).join(', ')}
            onPress={onPress}
            onPressIn={() => setPressed(true)}
            onPressOut={() => setPressed(false)}
            style={styles.press}
          />
        )}
        <View style={[styles.icon, !bareIcon && styles.iconTile]}>
          <RowIcon size={19} strokeWidth={1.7} color={iconColor ?? primary} />
        </View>
        <View style={styles.texts}>
          {/* A badge without `badgeLabel` isn't part of the button's name. */}
          <View aria-hidden={onPress !== undefined && (!badge || badgeLabel !== undefined)} style={styles.labelLine}>
            <FitLabel maxLines={3} style={styles.label}>
              {label}
            </FitLabel>
            {badge}
          </View>
          {sublabel !== undefined && (
            <Sublabel
              spoken={onPress !== undefined}
              label={label}
              text={sublabel}
              lines={sublabelLines}
              color={sublabelColor}
              info={info}
            />
          )}
        </View>
        {right}
        {showsValue && (
          <View aria-hidden={onPress !== undefined} style={styles.value}>
            {valueText !== undefined && (
              <Text numberOfLines={2} style={styles.valueText}>
                {valueText}
              </Text>
            )}
            {onPress && <ChevronRight size={16} strokeWidth={1.5} color={textMuted} />}
          </View>
        )}
      </View>
      {!last && <View style={styles.divider} />}
    </View>
  );
}

interface SublabelProps {
  /** Already part of the button's name. */
  spoken: boolean;
  label: string;
  text: string;
  lines: number;
  color: string | undefined;
  info: string | undefined;
}

function Sublabel({ spoken, label, text, lines, color, info }: SublabelProps) {
  const styles = useThemedStyles(themedStyles);
  const { textSecondary } = useThemeColors();
  const { showDialog } = useDialog();
  const { ref, isClipped } = useClippedText();
  return (
    <View style={styles.sublabelLine}>
      <Text
        ref={ref}
        aria-hidden={spoken}
        numberOfLines={lines}
        style={[styles.sublabel, color !== undefined && { color }]}
      >
        {text}
      </Text>
      {(info !== undefined || isClipped) && (
        <Pressable
          role="button"
          aria-label={t('About {title}', { title: label })}
          hitSlop={10}
          onPress={() => showDialog({ title: label, message: info ?? text })}
          style={styles.info}
        >
          <Info size={13} color={textSecondary} />
        </Pressable>
      )}
    </View>
  );
}

interface ToggleRowProps extends RowProps {
  value: boolean;
  onToggle: (isOn: boolean) => void;
  /** Disables the switch until its value has loaded. */
  pending?: boolean;
}

export function ToggleRow({ value, onToggle, pending = false, ...row }: ToggleRowProps) {
  return (
    <Row {...row} right={<KinzoSwitch label={row.label} value={value} onChange={onToggle} disabled={pending} />} />
  );
}

const themedStyles = themed((colors) => ({
  row: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: 14,
    minHeight: 60,
    paddingVertical: 12,
    paddingHorizontal: 20,
  },
  press: { ...StyleSheet.absoluteFill, borderRadius: radius.xl, outlineOffset: -2 },
  pressed: { opacity: 0.7 },
  icon: { width: 32, height: 32, alignItems: 'center', justifyContent: 'center', pointerEvents: 'none' },
  iconTile: { borderRadius: radius.full, backgroundColor: 'rgba(255, 255, 255, 0.055)' },
  texts: { flex: 1, minWidth: 0, gap: 3, pointerEvents: 'box-none' },
  labelLine: { flexDirection: 'row', alignItems: 'center', gap: 8, pointerEvents: 'none' },
  label: { flexShrink: 1, color: colors.text, fontSize: 15, fontWeight: '600' },
  sublabelLine: { flexDirection: 'row', alignItems: 'flex-end', gap: 6, pointerEvents: 'box-none' },
  sublabel: { flexShrink: 1, color: colors.textSecondary, fontSize: 12, lineHeight: 17, pointerEvents: 'none' },
  info: { paddingBottom: 2 },
  value: { flexDirection: 'row', alignItems: 'center', gap: 6, pointerEvents: 'none' },
  valueText: { maxWidth: 120, color: colors.textSecondary, fontSize: 13, textAlign: 'right' },
  // Begins below the label: after the row's padding, the icon and the gap. Tablets enlarge only the margin.
  divider: {
    position: 'absolute',
    bottom: 0,
    start: 32,
    end: 0,
    marginStart: 34,
    height: StyleSheet.hairlineWidth,
    backgroundColor: 'rgba(255, 255, 255, 0.06)',
  },
}));
