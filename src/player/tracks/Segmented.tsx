import { useState } from 'react';
import { Pressable, Text, View } from 'react-native';
import { useReducedMotion } from '#/platform/device/motion';
import { transition } from '#/platform/views/transitions';
import { FIT_LABEL_MIN_SCALE } from '#/ui/text/FitLabel';
import { radius } from '#/ui/theme/layoutTokens';
import { motion } from '#/ui/theme/motion';
import { themed, useThemedStyles } from '#/ui/theme/useThemedStyles';

interface SegmentedProps<Id extends string> {
  chips: readonly { id: Id; label: string; count?: number | null }[];
  chosen: Id;
  label: string;
  onChoose: (id: Id) => void;
}

/** Compact segmented control for a panel's header. Its chips are as wide as their labels. */
export function Segmented<Id extends string>({ chips, chosen, label, onChoose }: SegmentedProps<Id>) {
  const styles = useThemedStyles(themedStyles);
  const still = useReducedMotion();
  const [places, setPlaces] = useState<Record<string, { x: number; width: number }>>({});
  const place = places[chosen];
  return (
    <View role="radiogroup" aria-label={label} style={styles.track}>
      {place && (
        <View
          style={[styles.highlight, { width: place.width, transform: [{ translateX: place.x }] }, !still && sliding]}
        />
      )}
      {chips.map(({ id, label, count }) => (
        <Pressable
          key={id}
          role="radio"
          aria-checked={id === chosen}
          aria-label={count == null ? label : `${label}, ${count}`}
          hitSlop={{ top: 7, bottom: 7 }}
          onLayout={({ nativeEvent: { layout } }) => setPlaces((last) => ({ ...last, [id]: layout }))}
          onPress={() => onChoose(id)}
          style={styles.chip}
        >
          <Text
            numberOfLines={1}
            adjustsFontSizeToFit
            minimumFontScale={FIT_LABEL_MIN_SCALE}
            style={[styles.label, id === chosen && styles.chosenLabel]}
          >
            {label}
            {count != null && <Text style={styles.count}>{` ${count}`}</Text>}
          </Text>
        </Pressable>
      ))}
    </View>
  );
}

const sliding = transition(180, { transform: motion.ease, width: motion.ease });

const themedStyles = themed((colors) => ({
  track: {
    flexShrink: 1,
    height: 36,
    flexDirection: 'row',
    alignItems: 'center',
    paddingHorizontal: 3,
    borderRadius: radius.full,
    backgroundColor: colors.popupButton,
  },
  highlight: {
    position: 'absolute',
    top: 3,
    bottom: 3,
    left: 0,
    borderRadius: radius.full,
    backgroundColor: colors.primary,
  },
  chip: { flexShrink: 1, height: 30, justifyContent: 'center', paddingHorizontal: 9, borderRadius: radius.full },
  label: { color: colors.textSecondary, fontSize: 12, fontWeight: '700' },
  chosenLabel: { color: colors.textDark },
  count: { fontWeight: '500' },
}));
