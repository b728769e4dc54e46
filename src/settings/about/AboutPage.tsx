import { BOARD_COPY } from '#/feedback/board/boardModel';
import { COMMUNITY, COMMUNITY_COPY, openCommunityLink } from '#/feedback/community';
import { Discord, Reddit } from '#/feedback/communityIcons';
import { feedbackUi, useFeedbackReplyCount } from '#/feedback/feedbackUi';
import { FEEDBACK_COPY, feedbackHubItems } from '#/feedback/reports/feedbackCopy';
import { t } from '#/i18n/messages';
import { CountBadge } from '#/ui/controls/CountBadge';
import { FileText, Globe, Inbox, Lightbulb, MessageSquarePlus } from '#/ui/icons/icons';
import { useRootNavigation } from '#/ui/navigation/routes';
import { Row, type RowProps } from '#/ui/settingRows/Row';
import { SettingsGroup } from '#/ui/settingRows/SettingsGroup';
import { UpdateRow } from './UpdateRow';
import type { UpdateCheck } from './useUpdateCheck';

/** The count of unseen replies, for the rows that lead to them. */
function useReplyBadge(): Pick<RowProps, 'badge' | 'badgeLabel'> {
  const count = useFeedbackReplyCount();
  if (count === 0) return {};
  return {
    badge: <CountBadge count={count} />,
    badgeLabel: t('{count, plural, one {# new reply} other {# new replies}}', { count }),
  };
}

export function AboutPage({ update, onOpenFeedback }: { update: UpdateCheck; onOpenFeedback: () => void }) {
  const navigation = useRootNavigation();
  const replies = useReplyBadge();
  const places = (
    [
      { place: 'discord', icon: Discord, iconColor: '#5865F2', label: t('Discord'), sublabel: COMMUNITY_COPY.discord },
      { place: 'reddit', icon: Reddit, iconColor: '#FF4500', label: t('Reddit'), sublabel: COMMUNITY_COPY.reddit },
      { place: 'website', icon: Globe, label: t('Website') },
    ] as const
  ).filter(({ place }) => COMMUNITY[place]);
  return (
    <>
      <SettingsGroup title={t('Updates')}>
        <UpdateRow update={update} />
      </SettingsGroup>
      <SettingsGroup title={t('Feedback')}>
        <Row
          {...replies}
          icon={MessageSquarePlus}
          label={FEEDBACK_COPY.hubLabel}
          sublabel={FEEDBACK_COPY.hubSublabel}
          sublabelLines={2}
          onPress={onOpenFeedback}
          last
        />
      </SettingsGroup>
      {places.length > 0 && (
        <SettingsGroup title={t('Help and community')}>
          {places.map(({ place, ...row }, index) => (
            <Row
              key={place}
              {...row}
              sublabelLines={2}
              onPress={() => openCommunityLink(place)}
              last={index === places.length - 1}
            />
          ))}
        </SettingsGroup>
      )}
      <SettingsGroup>
        <Row icon={FileText} label={t('Open-source licenses')} onPress={() => navigation.navigate('Licenses')} last />
      </SettingsGroup>
    </>
  );
}

export function FeedbackPage({ hasBoard }: { hasBoard: boolean }) {
  const replies = useReplyBadge();
  const items = feedbackHubItems(hasBoard);
  const rows: Record<(typeof items)[number], RowProps> = {
    send: {
      icon: MessageSquarePlus,
      label: FEEDBACK_COPY.entryLabel,
      sublabel: FEEDBACK_COPY.entrySublabel,
      onPress: () => feedbackUi.openForm({ kind: 'bug', context: 'settings' }),
    },
    reports: {
      ...replies,
      icon: Inbox,
      label: FEEDBACK_COPY.reportsLabel,
      sublabel: FEEDBACK_COPY.reportsSublabel,
      onPress: () => feedbackUi.openReports(),
    },
    board: {
      icon: Lightbulb,
      label: BOARD_COPY.entryLabel,
      sublabel: BOARD_COPY.entrySublabel,
      onPress: () => feedbackUi.openBoard(),
    },
  };
  return (
    <SettingsGroup>
      {items.map((item, place) => (
        <Row key={item} {...rows[item]} sublabelLines={2} last={place === items.length - 1} />
      ))}
    </SettingsGroup>
  );
}
