/*
 * Shows the name of the current route as a centred heading, so one component can serve several
 * routes. `PlainScreen` reads the route and connects the hardware back button, while `ScreenName`
 * only draws the name it is given.
 */
import { useRoute } from '@react-navigation/native';
import { Text, View } from 'react-native';
import { useHardwareBackGoBack } from '#/ui/navigation/useHardwareBack';
import { themed, useThemedStyles } from '#/ui/theme/useThemedStyles';

/** Stands for a screen that is still to be built: its name and nothing else. */
export function PlainScreen() {
  useHardwareBackGoBack();
  return <ScreenName name={useRoute().name} />;
}

function ScreenName({ name }: { name: string }) {
  const styles = useThemedStyles(themedStyles);
  return (
    <View style={styles.page}>
      <Text role="heading" style={styles.name}>
        {name}
      </Text>
    </View>
  );
}

const themedStyles = themed((colors) => ({
  page: { flex: 1, alignItems: 'center', justifyContent: 'center' },
  name: { color: colors.textSecondary, fontSize: 20, fontWeight: '600' },
}));
