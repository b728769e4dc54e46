import { COMMUNITY, COMMUNITY_COPY, openCommunityLink } from '#/feedback/community';
import { Discord, Reddit } from '#/feedback/communityIcons';
import { feedbackUi, useFeedbackReplyCount } from '#/feedback/feedbackUi';
import { t } from '#/i18n/messages';
import { CountBadge } from '#/ui/controls/CountBadge';
import { FileText, Globe, Inbox, Lightbulb, MessageSquarePlus } from '#/ui/icons/icons';
import { useRootNavigation } from '#/ui/navigation/routes';
import { Row, type RowProps } from '#/ui/settingRows/Row';
import { SettingsGroup } from '#/ui/settingRows/SettingsGroup';
import { UpdateRow } from './UpdateRow';
import type { UpdateCheck } from './useUpdateCheck';

/** Badge with the number of unread replies, for rows that lead to them. */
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
  const sites = (
    [
      { site: 'discord', icon: Discord, iconColor: '#5865F2', label: t('Discord'), sublabel: COMMUNITY_COPY.discord },
      { site: 'reddit', icon: Reddit, iconColor: '#FF4500', label: t('Reddit'), sublabel: COMMUNITY_COPY.reddit },
      { site: 'website', icon: Globe, label: t('Website') },
    ] as const
  ).filter(({ site }) => COMMUNITY[site]);
  return (
    <>
      <SettingsGroup title={t('Updates')}>
        <UpdateRow update={update} />
      </SettingsGroup>
      <SettingsGroup title={t('Feedback')}>
        <Row
          {...replies}
          icon={MessageSquarePlus}
          label={t('Feedback')}
          sublabel={t('Send feedback, see your reports and vote on ideas.')}
          sublabelLines={2}
          onPress={onOpenFeedback}
          last
        />
      </SettingsGroup>
      {sites.length > 0 && (
        <SettingsGroup title={t('Help and community')}>
          {sites.map(({ site, ...row }, index) => (
            <Row
              key={site}
              {...row}
              sublabelLines={2}
              onPress={() => openCommunityLink(site)}
              last={index === sites.length - 1}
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
  const rows: RowProps[] = [
    {
      icon: MessageSquarePlus,
      label: t('Send feedback'),
      sublabel: t('Report a problem, suggest an idea or ask a question.'),
      onPress: () => feedbackUi.openForm({ kind: 'bug', context: 'settings' }),
    },
    {
      ...replies,
      icon: Inbox,
      label: t('My reports'),
      sublabel: t('See what happened to what you sent.'),
      onPress: () => feedbackUi.openReports(),
    },
    {
      icon: Lightbulb,
      label: t('Ideas & bugs'),
      sublabel: t('See what others reported and vote for what matters to you.'),
      onPress: () => feedbackUi.openBoard(),
    },
  ];
  const shown = hasBoard ? rows : rows.slice(0, 2);
  return (
    <SettingsGroup>
      {shown.map((row, index) => (
        <Row key={row.label} {...row} sublabelLines={2} last={index === shown.length - 1} />
      ))}
    </SettingsGroup>
  );
}
