import type { ReactNode } from 'react';
import { ScrollView, StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { useThemeColors } from '#/ui/theme/useThemedStyles';
import { NimboAurora } from '../motion/NimboAurora';
import { NimboIn } from '../motion/NimboIn';

interface FormScreenProps {
  /** Padding in addition to the safe-area insets. */
  top: number;
  bottom: number;
  children: ReactNode;
}

/** A form in a narrow, centred column, which scrolls if it is taller than the window. */
export function FormScreen({ top, bottom, children }: FormScreenProps) {
  const insets = useSafeAreaInsets();
  return (
    <View style={[styles.screen, { backgroundColor: useThemeColors().darkBackground }]}>
      <NimboAurora intensity={0.8} />
      <ScrollView
        keyboardShouldPersistTaps="handled"
        showsVerticalScrollIndicator={false}
        contentContainerStyle={[
          styles.content,
          { paddingTop: insets.top + top, paddingBottom: insets.bottom + bottom },
        ]}
      >
        <NimboIn style={styles.column}>{children}</NimboIn>
      </ScrollView>
    </View>
  );
}

const styles = StyleSheet.create({
  screen: { flex: 1 },
  content: { flexGrow: 1, justifyContent: 'center', paddingHorizontal: 28 },
  column: { width: '100%', maxWidth: 480, alignSelf: 'center' },
});
