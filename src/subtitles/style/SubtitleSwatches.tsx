import { Pressable, View } from 'react-native';
import { Check } from '#/ui/icons/icons';
import { radius } from '#/ui/theme/layoutTokens';
import { themed, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { subtitleColorSwatches } from './subtitleStyleOptions';

interface SubtitleSwatchesProps {
  label: string;
  value: string;
  onSelect: (color: string) => void;
}

const DARK_COLORS = ['#000000', '#0000FF'];

export function SubtitleSwatches({ label, value, onSelect }: SubtitleSwatchesProps) {
  const styles = useThemedStyles(themedStyles);
  return (
    <View role="radiogroup" aria-label={label} style={styles.row}>
      {subtitleColorSwatches().map(({ value: color, label: name }) => {
        const isChosen = color === value.toUpperCase();
        return (
          <Pressable
            key={color}
            role="radio"
            aria-label={name}
            aria-checked={isChosen}
            hitSlop={4}
            onPress={() => onSelect(color)}
            style={[styles.ring, isChosen && styles.chosen]}
          >
            <View style={[styles.disc, { backgroundColor: color }]}>
              {isChosen && <Check size={16} strokeWidth={3} color={DARK_COLORS.includes(color) ? '#fff' : '#000'} />}
            </View>
          </Pressable>
        );
      })}
    </View>
  );
}

const themedStyles = themed((colors) => ({
  row: { flexDirection: 'row', justifyContent: 'space-between', gap: 4 },
  ring: {
    flex: 1,
    maxWidth: 36,
    aspectRatio: 1,
    borderWidth: 2,
    borderColor: 'transparent',
    borderRadius: radius.full,
  },
  chosen: { borderColor: colors.primary },
  disc: {
    position: 'absolute',
    inset: '8%',
    alignItems: 'center',
    justifyContent: 'center',
    borderWidth: 1,
    borderColor: 'rgba(255, 255, 255, 0.22)',
    borderRadius: radius.full,
  },
}));
