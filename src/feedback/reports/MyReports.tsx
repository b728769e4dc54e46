import { useEffect, useState } from 'react';
import { ActivityIndicator, Text, View } from 'react-native';
import { parseTime } from '#/core/values/times';
import { formatLocale } from '#/i18n/localeState';
import { t } from '#/i18n/messages';
import { SettingsModal } from '#/ui/settingRows/SettingsModal';
import { spacing } from '#/ui/theme/layoutTokens';
import { useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { feedbackStyles } from '../feedbackStyles';
import { feedbackUi } from '../feedbackUi';
import { kindLabel } from './feedbackRules';
import { fetchFeedbackStatus } from './feedbackService';
import { feedbackReceipts } from './receiptStore';
import { type FeedbackStatusItem, itemTitle, statusLabel } from './statusRules';

/** Shows the status of the user's reports, at first from the device's receipts, then from the backend. */
export function MyReports({ visible }: { visible: boolean }) {
  const styles = useThemedStyles(feedbackStyles);
  const { primary } = useThemeColors();
  const [{ items, failed }, setList] = useState<{ items?: FeedbackStatusItem[]; failed?: boolean }>({});

  useEffect(() => {
    if (!visible) return;
    let isCurrent = true;
    const local = feedbackReceipts.list();
    setList(local.length > 0 ? { items: local } : {});
    void fetchFeedbackStatus().then((result) => {
      if (!isCurrent) return;
      if (!result) return setList({ items: local, failed: true });
      setList({
        items: result.map((item) => ({ ...item, title: item.title || local.find(({ id }) => id === item.id)?.title })),
      });
      feedbackUi.markRepliesSeen(result);
    });
    return () => {
      isCurrent = false;
    };
  }, [visible]);

  return (
    <SettingsModal visible={visible} title={t('My reports')} onClose={feedbackUi.closeReports}>
      <View style={styles.column}>
        {failed && (
          <Text role="status" style={styles.hint}>
            {t("Couldn't load the latest status. Showing what this phone remembers.")}
          </Text>
        )}
        {!items && <ActivityIndicator aria-label={t('My reports')} color={primary} style={styles.centred} />}
        {items?.length === 0 && (
          <Text style={[styles.hint, styles.middle, styles.centred]}>{t("You haven't sent anything yet.")}</Text>
        )}
        {items?.map((item, index) => (
          <ReportRow key={item.id} item={item} isFirst={index === 0} />
        ))}
      </View>
    </SettingsModal>
  );
}

function ReportRow({ item, isFirst }: { item: FeedbackStatusItem; isFirst: boolean }) {
  const styles = useThemedStyles(feedbackStyles);
  const time = parseTime(item.createdAt);
  const date =
    time && new Date(time).toLocaleDateString(formatLocale(), { day: 'numeric', month: 'short', year: 'numeric' });
  const isFixed = item.status === 'fixed' || item.status === 'next_update';
  return (
    <View style={[styles.tight, !isFirst && [styles.ruled, { paddingTop: spacing.md }]]}>
      <View style={styles.line}>
        <Text style={[styles.hint, styles.grow]}>
          {[kindLabel(item.kind) ?? kindLabel('question'), date].filter(Boolean).join(' · ')}
        </Text>
        <Text style={[styles.chip, isFixed && styles.tinted]}>{statusLabel(item)}</Text>
      </View>
      <Text numberOfLines={2} style={styles.label}>
        {itemTitle(item)}
      </Text>
      {item.ownerNote && (
        <Text style={styles.hint}>
          <Text style={styles.accent}>Kinzo:</Text> {item.ownerNote}
        </Text>
      )}
    </View>
  );
}
