import { Pressable, StyleSheet, View } from 'react-native';
import { t } from '#/i18n/messages';
import { useReducedMotion } from '#/platform/device/motion';
import { RefreshCw } from '#/ui/icons/icons';
import { SPINNING } from '#/ui/motion/fadeAndSpin';
import { colors } from '#/ui/theme/colors';
import { radius } from '#/ui/theme/layoutTokens';

const SOURCES_REFRESH_LABEL = t('Refresh sources');

export function SourcesRefreshButton({ spinning, onPress }: { spinning: boolean; onPress: () => void }) {
  const still = useReducedMotion();
  return (
    <Pressable
      role="button"
      aria-label={SOURCES_REFRESH_LABEL}
      aria-busy={spinning}
      hitSlop={4}
      onPress={onPress}
      style={styles.button}
    >
      <View style={spinning && !still && SPINNING}>
        <RefreshCw size={15} color={colors.text} />
      </View>
    </Pressable>
  );
}

const styles = StyleSheet.create({
  button: {
    width: 34,
    height: 34,
    alignItems: 'center',
    justifyContent: 'center',
    borderWidth: 1,
    borderColor: 'rgba(255,255,255,0.16)',
    borderRadius: radius.full,
    backgroundColor: 'rgba(0,0,0,0.35)',
  },
});
