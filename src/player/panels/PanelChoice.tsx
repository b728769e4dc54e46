import { Fragment, type ReactNode } from 'react';
import { Pressable, Text, View } from 'react-native';
import { Check } from '#/ui/icons/icons';
import { radius } from '#/ui/theme/layoutTokens';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';

export interface ChoiceDetail {
  text: string;
  tone?: 'bright' | 'warning';
}

interface PanelChoiceProps {
  title: string;
  /** Shown in one line under the title. */
  details?: readonly ChoiceDetail[];
  leading?: ReactNode;
  active: boolean;
  onPress: () => void;
}

/** An option in a panel, such as a speed, an audio track or a subtitle. */
export function PanelChoice({ title, details = [], leading, active, onPress }: PanelChoiceProps) {
  const styles = useThemedStyles(themedStyles);
  const colors = useThemeColors();
  return (
    <Pressable role="radio" aria-checked={active} onPress={onPress} style={[styles.row, active && styles.activeRow]}>
      {leading}
      <View style={styles.texts}>
        <Text numberOfLines={1} style={[styles.title, active && styles.activeTitle]}>
          {title}
        </Text>
        {details.length > 0 && (
          <Text numberOfLines={1} style={styles.details}>
            {details.map(({ text, tone }, index) => (
              <Fragment key={text}>
                {index > 0 && ' · '}
                <Text style={tone && styles[tone]}>{text}</Text>
              </Fragment>
            ))}
          </Text>
        )}
      </View>
      {active && <Check size={18} color={colors.primary} />}
    </Pressable>
  );
}

const themedStyles = themed((colors) => ({
  row: {
    minHeight: 52,
    flexDirection: 'row',
    alignItems: 'center',
    gap: 12,
    marginBottom: 6,
    paddingHorizontal: 12,
    paddingVertical: 6,
    borderRadius: radius.lg,
    borderWidth: 1,
    borderColor: 'transparent',
    backgroundColor: 'rgba(255, 255, 255, 0.04)',
    // Draws the focus outline inside the row, since the list clips it outside.
    outlineOffset: -2,
  },
  activeRow: { borderColor: colors.primary, backgroundColor: colors.primaryMuted },
  texts: { flex: 1, gap: 1 },
  title: { color: colors.text, fontSize: 14, fontWeight: '700' },
  activeTitle: { color: colors.primary },
  details: { color: colors.textSecondary, fontSize: 12, fontWeight: '500' },
  bright: { color: colors.iconStrong },
  warning: { color: colors.starActive },
}));
