import { Pressable, ScrollView, StyleSheet, Text, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { useLoaded } from '#/core/useLoaded';
import { t } from '#/i18n/messages';
import { openLink } from '#/platform/links';
import { p2pService } from '#/sources/p2p/p2pService';
import { ExternalLink } from '#/ui/icons/icons';
import { BackButton } from '#/ui/navigation/BackButton';
import { SettingsGroup } from '#/ui/settingRows/SettingsGroup';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { settingsColumnStyle } from '../settingsColumnStyle';
import { licenseEntries, licenseTextLinks } from './licenses';

// Errors are ignored, since a browser that blocks the new tab tells the user itself.
const open = (address: string) => openLink(address).catch(() => {});

export function LicensesScreen() {
  const styles = useThemedStyles(themedStyles);
  const { primary, textSecondary } = useThemeColors();
  const { top, bottom } = useSafeAreaInsets();
  const hasP2p = useLoaded('p2p', p2pService.p2pAvailable) ?? false;
  return (
    <View style={[styles.screen, { paddingTop: top }]}>
      <View style={[settingsColumnStyle, styles.header]}>
        <BackButton label={t('Back')} />
        <Text role="heading" numberOfLines={1} style={styles.title}>
          {t('Open-Source Licenses')}
        </Text>
      </View>
      <ScrollView
        showsVerticalScrollIndicator={false}
        contentContainerStyle={[settingsColumnStyle, { paddingBottom: bottom + 40 }]}
      >
        <Text style={[styles.text, styles.outside]}>{t('Kinzo is built with the open-source software below.')}</Text>
        <SettingsGroup title={t('Libraries')}>
          {licenseEntries(hasP2p).map(({ name, license, description, sourceUrl }, index) => (
            <View key={name} style={[styles.entry, index > 0 && styles.divided]}>
              <Text selectable style={styles.name}>
                {name}
              </Text>
              <Text selectable style={styles.license}>
                {license}
              </Text>
              <Text selectable style={styles.text}>
                {description}
              </Text>
              <Pressable role="link" onPress={() => open(sourceUrl)} style={styles.link}>
                <ExternalLink size={13} color={primary} />
                <Text numberOfLines={1} style={styles.address}>
                  {sourceUrl}
                </Text>
              </Pressable>
            </View>
          ))}
        </SettingsGroup>
        <Text style={[styles.license, styles.outside]}>
          {t(
            'These libraries include other open-source packages, each installed with its own license. FFmpeg is a separate program and may be replaced by the user.',
          )}
        </Text>
        <SettingsGroup title={t('Ratings & data')}>
          <View style={[styles.entry, styles.paragraphs]}>
            <Text style={styles.text}>
              {t('IMDb, IMDb.com and the IMDb logo are trademarks of IMDb.com, Inc. or its affiliates.')}
            </Text>
            <Text style={styles.text}>
              {t('This product uses the TMDB API but is not endorsed or certified by TMDB.')}
            </Text>
          </View>
        </SettingsGroup>
        <SettingsGroup title={t('Full license texts')}>
          {licenseTextLinks().map(({ label, url }, index) => (
            <Pressable
              key={url}
              role="link"
              onPress={() => open(url)}
              style={[styles.entry, styles.textLink, index > 0 && styles.divided]}
            >
              <Text style={styles.name}>{label}</Text>
              <ExternalLink size={16} color={textSecondary} />
            </Pressable>
          ))}
        </SettingsGroup>
      </ScrollView>
    </View>
  );
}

const themedStyles = themed((colors) => ({
  screen: { flex: 1, backgroundColor: colors.darkBackground },
  // The end padding is as wide as the back button, which centres the title.
  header: { flexDirection: 'row', alignItems: 'center', paddingVertical: 16, paddingStart: 20, paddingEnd: 60 },
  title: { flex: 1, color: colors.text, fontSize: 18, fontWeight: '700', textAlign: 'center' },
  outside: { marginTop: 12, marginHorizontal: 24 },
  entry: { gap: 3, padding: 16 },
  paragraphs: { gap: 10 },
  divided: { borderTopWidth: StyleSheet.hairlineWidth, borderColor: colors.border },
  name: { flexShrink: 1, color: colors.text, fontSize: 15, fontWeight: '700' },
  license: { color: colors.textSecondary, fontSize: 12, lineHeight: 17 },
  text: { color: colors.iconStrong, fontSize: 13, lineHeight: 19 },
  link: { flexDirection: 'row', alignItems: 'center', gap: 6, minHeight: 24 },
  address: { flexShrink: 1, color: colors.primary, fontSize: 12 },
  textLink: { flexDirection: 'row', alignItems: 'center', justifyContent: 'space-between' },
}));
