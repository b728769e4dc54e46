import { Image, StyleSheet, View } from 'react-native';
import { deviceInfo } from '#/platform/device/deviceInfo';
import { getLaunchIconSync, notifyLaunchLogoReady } from './appIconBridge';
import { ADAPTIVE_FOREGROUND_DP, BRAND_LOADING_BACKGROUND, launchLogoKind } from './appIcons';
import { brandImage } from './brandImages';

const LEGACY_LOGO_DP = 150;
const logoKind = launchLogoKind('android', deviceInfo.platformVersion);

/** Continues the launch screen: the current app icon's logo on a dark background. */
export function BrandLoadingScreen() {
  const icon = getLaunchIconSync();
  const adaptive = logoKind === 'adaptive';
  return (
    <View style={styles.field}>
      <Image
        source={brandImage(adaptive ? 'launch' : 'mark', icon)}
        resizeMode={adaptive ? 'stretch' : 'contain'}
        role="img"
        aria-label="Kinzo"
        style={adaptive ? styles.adaptive : styles.legacy}
        onLoad={notifyLaunchLogoReady}
        onError={notifyLaunchLogoReady}
      />
    </View>
  );
}

const styles = StyleSheet.create({
  field: { flex: 1, alignItems: 'center', justifyContent: 'center', backgroundColor: BRAND_LOADING_BACKGROUND },
  adaptive: { width: ADAPTIVE_FOREGROUND_DP, height: ADAPTIVE_FOREGROUND_DP },
  legacy: { width: LEGACY_LOGO_DP, height: LEGACY_LOGO_DP },
});
