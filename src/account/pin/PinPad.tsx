import { type ComponentRef, useEffect, useEffectEvent, useRef } from 'react';
import { Pressable, Text, View } from 'react-native';
import { t } from '#/i18n/messages';
import { useReducedMotion } from '#/platform/device/motion';
import { onKey } from '#/platform/input/keys';
import { shakeView } from '#/platform/views/transitions';
import { Delete } from '#/ui/icons/icons';
import { radius } from '#/ui/theme/layoutTokens';
import { themed, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { PIN_LENGTH } from './pinManagerRules';

interface PinPadProps {
  /** Number of entered digits. */
  length: number;
  maxLength?: number;
  onKey: (digit: string) => void;
  onDelete: () => void;
  /** Only changes the look, so that the pad keeps the focus. The caller ignores the presses. */
  disabled: boolean;
  /** Whether the last entry was wrong. */
  error: boolean;
}

const DIGIT_ROWS = ['123', '456', '789'];

/** A row of dots above a keypad, which shrinks in low windows. Number keys of a keyboard work too. */
export function PinPad({ length, maxLength = PIN_LENGTH, onKey: onDigit, onDelete, disabled, error }: PinPadProps) {
  const styles = useThemedStyles(themedStyles);
  const still = useReducedMotion();
  const onTyped = useEffectEvent((key: string) => {
    if (/^\d$/.test(key)) onDigit(key);
    else if (key === 'Backspace') onDelete();
  });
  useEffect(() => onKey((key) => onTyped(key)), []);
  const dots = useRef<ComponentRef<typeof View>>(null);
  useEffect(() => {
    if (error && !still) shakeView(dots.current, [0, -8, 8, -6, 6, -3, 0], 360);
  }, [error, still]);

  const digitKey = (digit: string) => (
    <Key key={digit} label={digit} disabled={disabled} onPress={() => onDigit(digit)}>
      <Text style={styles.digit}>{digit}</Text>
    </Key>
  );
  return (
    <>
      <View
        ref={dots}
        role="progressbar"
        aria-label={t('Enter your 4-digit PIN')}
        aria-valuemin={0}
        aria-valuemax={maxLength}
        aria-valuenow={length}
        style={styles.dots}
      >
        {Array.from({ length: maxLength }, (_, index) => (
          <View
            // biome-ignore lint/suspicious/noArrayIndexKey: the dots never change their order
            key={index}
            style={[styles.dot, index < length && (error ? styles.wrong : styles.filled)]}
          />
        ))}
      </View>
      {DIGIT_ROWS.map((digits) => (
        <View key={digits} style={styles.row}>
          {[...digits].map(digitKey)}
        </View>
      ))}
      <View style={styles.row}>
        <View style={styles.gap} />
        {digitKey('0')}
        <Key label={t('Delete the last digit')} disabled={disabled} onPress={onDelete}>
          <Delete size={24} color="#fff" />
        </Key>
      </View>
    </>
  );
}

interface KeyProps {
  label: string;
  disabled: boolean;
  onPress: () => void;
  children: React.ReactNode;
}

function Key({ label, disabled, onPress, children }: KeyProps) {
  const styles = useThemedStyles(themedStyles);
  return (
    <Pressable
      role="button"
      aria-label={label}
      aria-disabled={disabled}
      onPress={onPress}
      style={({ pressed }) => [styles.key, pressed && styles.pressed, disabled && styles.disabled]}
    >
      {children}
    </Pressable>
  );
}

const KEY_WIDTH = 72;

const themedStyles = themed((colors) => ({
  dots: { flexDirection: 'row', gap: 16, marginBottom: 12 },
  dot: { width: 15, height: 15, borderWidth: 1.5, borderColor: 'rgba(255, 255, 255, 0.28)', borderRadius: radius.full },
  filled: { borderColor: colors.primary, backgroundColor: colors.primary },
  wrong: { borderColor: colors.error, backgroundColor: colors.error },
  row: {
    width: 252,
    height: 60,
    // At least as high as its digits.
    minHeight: 'auto',
    flexShrink: 1,
    flexDirection: 'row',
    justifyContent: 'space-between',
    marginTop: 12,
  },
  gap: { width: KEY_WIDTH },
  key: {
    width: KEY_WIDTH,
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: radius.xl,
    backgroundColor: 'rgba(255, 255, 255, 0.06)',
  },
  pressed: { backgroundColor: colors.primaryMuted },
  disabled: { opacity: 0.5 },
  digit: { color: '#fff', fontSize: 24, fontWeight: '600' },
}));
