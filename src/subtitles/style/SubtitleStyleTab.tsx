import { ScrollView, Text } from 'react-native';
import { t } from '#/i18n/messages';
import { spacing } from '#/ui/theme/layoutTokens';
import { themed, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { SubtitleLayoutSliders } from './SubtitleLayoutSliders';
import type { SubtitleDraftStore } from './subtitleDraft';
import { usePhoneSubtitle } from './usePhoneSubtitle';

/** Sliders for the subtitles' size and position, in the player's side panel. */
export function SubtitleStyleTab({ store }: { store: SubtitleDraftStore }) {
  const styles = useThemedStyles(themedStyles);
  const { layout, setLayout } = usePhoneSubtitle();
  return (
    <ScrollView showsVerticalScrollIndicator={false} contentContainerStyle={styles.content}>
      <SubtitleLayoutSliders store={store} layout={layout} onSave={setLayout} dense />
      <Text style={styles.hint}>{t('You can also drag the subtitle up or down. More options are in Settings.')}</Text>
    </ScrollView>
  );
}

const themedStyles = themed((colors) => ({
  content: { gap: spacing.md, paddingHorizontal: spacing.lg, paddingVertical: spacing.sm },
  hint: { color: colors.textSecondary, fontSize: 12, lineHeight: 17 },
}));
