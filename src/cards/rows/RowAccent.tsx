import { StyleSheet, View } from 'react-native';
import { radius } from '#/ui/theme/layoutTokens';
import { useThemeColors } from '#/ui/theme/useThemedStyles';
import { CANDY_CANE_STYLE } from '#/ui/winter/candyCane';
import { useChristmasTouches } from '#/ui/winter/FestiveScope';

export default function RowAccent() {
  const { primary } = useThemeColors();
  const isFestive = useChristmasTouches();
  return <View style={[styles.bar, isFestive ? [styles.festive, CANDY_CANE_STYLE] : { backgroundColor: primary }]} />;
}

const styles = StyleSheet.create({
  bar: { width: 3, height: 16, marginEnd: 8, borderRadius: radius.full },
  // Wider, so that the candy cane's stripes are visible. The smaller margin keeps the heading in place.
  festive: { width: 4, marginEnd: 7, overflow: 'hidden' },
});
