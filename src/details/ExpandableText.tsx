import { useState } from 'react';
import { Pressable, type StyleProp, StyleSheet, Text, type TextStyle, View } from 'react-native';
import { t } from '#/i18n/messages';
import { useClippedText } from '#/platform/views/text/clippedText';
import { colors } from '#/ui/theme/colors';

interface ExpandableTextProps {
  text: string;
  style?: StyleProp<TextStyle>;
}

const CLIPPED_LINES = 4;
const TOGGLE_REACH = { top: 8, bottom: 8, left: 12, right: 12 };

/** Text cut to a few lines, with a "More" button if it is longer. */
export function ExpandableText({ text, style }: ExpandableTextProps) {
  const { ref, isClipped } = useClippedText();
  // Once pressed, the toggle stays mounted. Hiding it while the text is measured again would lose the keyboard focus.
  const [expanded, setExpanded] = useState<boolean>();
  return (
    <View>
      <Text ref={ref} selectable numberOfLines={expanded ? undefined : CLIPPED_LINES} style={style}>
        {text}
      </Text>
      {(isClipped || expanded !== undefined) && (
        <Pressable
          role="button"
          aria-expanded={expanded ?? false}
          hitSlop={TOGGLE_REACH}
          onPress={() => setExpanded(!expanded)}
          style={styles.toggle}
        >
          <Text style={styles.label}>{expanded ? t('Less') : t('More')}</Text>
        </Pressable>
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  toggle: { alignSelf: 'flex-start', marginTop: 4 },
  label: { color: colors.textSecondary, fontSize: 13, fontWeight: '600' },
});
