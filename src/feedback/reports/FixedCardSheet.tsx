import { StyleSheet, Text, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { t } from '#/i18n/messages';
import { NimboButton } from '#/ui/controls/NimboButton';
import { ContentScroll } from '#/ui/dialogs/ContentScroll';
import { SheetHandle } from '#/ui/dialogs/SheetHandle';
import { CheckCircle2, MessageSquareReply } from '#/ui/icons/icons';
import { useResponsiveLayout } from '#/ui/layout/useResponsiveLayout';
import { NimboOverlay } from '#/ui/overlay/NimboOverlay';
import { radius, spacing } from '#/ui/theme/layoutTokens';
import { useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { feedbackStyles } from '../feedbackStyles';
import { feedbackUi } from '../feedbackUi';
import { cardText, type FeedbackCard } from './statusRules';

function showReports(): void {
  feedbackUi.dismissCard();
  feedbackUi.openReports();
}

/** Shows news about the user's reports. Closing it in any way marks them as seen. */
export function FixedCardSheet({ card, visible }: { card: FeedbackCard; visible: boolean }) {
  const styles = useThemedStyles(feedbackStyles);
  const { primary } = useThemeColors();
  const { isWide, height } = useResponsiveLayout();
  const bottom = useSafeAreaInsets().bottom + spacing.xl;
  const text = cardText(card);
  const isQuiet = card.kind === 'not_planned';
  const withOpen = card.kind === 'reply' || (card.kind !== 'none' && card.items.length > 1);
  const CardIcon = card.kind === 'reply' ? MessageSquareReply : CheckCircle2;
  return (
    <NimboOverlay
      visible={visible && text !== null}
      aria-label={text?.title}
      onRequestClose={feedbackUi.dismissCard}
      surfaceStyle={[
        own.sheet,
        { maxHeight: height * 0.8 },
        isWide ? [own.card, { marginBottom: bottom }] : { paddingBottom: bottom },
      ]}
    >
      <ContentScroll style={styles.column}>
        <SheetHandle />
        <View style={styles.centred}>
          {!isQuiet && <CardIcon size={30} color={primary} />}
          <Text role="heading" style={[isQuiet ? styles.label : styles.heading, styles.middle]}>
            {text?.title}
          </Text>
          {text?.body && <Text style={[styles.hint, styles.middle]}>{text.body}</Text>}
        </View>
        {withOpen && <NimboButton label={t('Open My reports')} onPress={showReports} />}
        <NimboButton
          kind={withOpen || isQuiet ? 'secondary' : 'primary'}
          label={t('OK')}
          onPress={feedbackUi.dismissCard}
        />
      </ContentScroll>
    </NimboOverlay>
  );
}

const own = StyleSheet.create({
  sheet: { padding: spacing.xl, paddingTop: 10, borderTopLeftRadius: radius.xl, borderTopRightRadius: radius.xl },
  card: { alignSelf: 'center', width: 420, borderRadius: radius.xl, borderWidth: 1 },
});
