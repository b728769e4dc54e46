import { Pressable, ScrollView, Text, View } from 'react-native';
import { t } from '#/i18n/messages';
import { ChevronDown, ChevronUp, MessageSquareReply } from '#/ui/icons/icons';
import { radius, spacing } from '#/ui/theme/layoutTokens';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { feedbackStyles } from '../feedbackStyles';
import { kindLabel } from '../reports/feedbackRules';
import { type BoardItem, boardDate, boardStatusLabel, fixedInLine, platformsLine } from './boardModel';

interface EntryProps {
  item: BoardItem;
  onVote: (item: BoardItem, pressed: 1 | -1) => void;
}

const RED = '#fca5a5';
const hasOwnDetails = ({ title, details }: BoardItem) => details !== '' && details !== title;

function voteLabel({ votes, downvotes, myVote }: BoardItem, side: 1 | -1): string {
  if (side === 1)
    return myVote === 1
      ? t('Remove your up vote, {votes}', { votes: String(votes) })
      : t('Vote up, {votes}', { votes: String(votes) });
  return myVote === -1
    ? t('Remove your down vote, {downvotes}', { downvotes: String(downvotes) })
    : t('Vote down, {downvotes}', { downvotes: String(downvotes) });
}

function BoardVotes({ item, onVote, row = false }: EntryProps & { row?: boolean }) {
  const styles = useThemedStyles(feedbackStyles);
  const own = useThemedStyles(themedStyles);
  const { primary, textSecondary } = useThemeColors();
  const sides = [
    { side: 1, Chevron: ChevronUp, count: item.votes, color: primary, look: styles.tinted },
    { side: -1, Chevron: ChevronDown, count: item.downvotes, color: RED, look: own.red },
  ] as const;
  return (
    <View style={row ? styles.line : styles.tight}>
      {sides.map(({ side, Chevron, count, color, look }) => {
        const isCast = item.myVote === side;
        return (
          <Pressable
            key={side}
            role="button"
            aria-label={voteLabel(item, side)}
            onPress={() => onVote(item, side)}
            style={[own.vote, isCast && look]}
          >
            <Chevron size={16} color={isCast ? color : textSecondary} />
            <Text style={[styles.label, { color: isCast ? color : textSecondary }]}>{count}</Text>
          </Pressable>
        );
      })}
    </View>
  );
}

function KindChip({ kind }: { kind: string }) {
  const styles = useThemedStyles(feedbackStyles);
  const own = useThemedStyles(themedStyles);
  return (
    <Text style={[styles.chip, kind === 'bug' && own.red, kind === 'idea' && styles.tinted]}>
      {kindLabel(kind) ?? kindLabel('idea')}
    </Text>
  );
}

export function BoardGroup({
  label,
  items,
  onOpen,
  onVote,
}: {
  label: string;
  items: BoardItem[];
  onOpen: (id: string) => void;
  onVote: EntryProps['onVote'];
}) {
  const styles = useThemedStyles(feedbackStyles);
  const own = useThemedStyles(themedStyles);
  const { primary } = useThemeColors();
  return (
    <View style={styles.tight}>
      <Text role="heading" style={styles.label}>
        {label} <Text style={styles.hint}>{items.length}</Text>
      </Text>
      <View style={own.box}>
        {items.map((item, index) => (
          <View key={item.id} style={[styles.line, own.entry, index > 0 && styles.ruled]}>
            <Pressable
              role="button"
              accessibilityHint={t('Opens the full report')}
              onPress={() => onOpen(item.id)}
              style={[styles.grow, styles.tight]}
            >
              <View style={styles.line}>
                <KindChip kind={item.kind} />
                {item.ownerNote && (
                  <>
                    <MessageSquareReply size={12} color={primary} />
                    <Text style={own.replied}>{t('Kinzo replied')}</Text>
                  </>
                )}
              </View>
              <Text numberOfLines={2} style={styles.label}>
                {item.title}
              </Text>
              {hasOwnDetails(item) && (
                <Text numberOfLines={2} style={styles.hint}>
                  {item.details}
                </Text>
              )}
            </Pressable>
            <BoardVotes item={item} onVote={onVote} />
          </View>
        ))}
      </View>
    </View>
  );
}

export function BoardItemView({ item, onVote }: EntryProps) {
  const styles = useThemedStyles(feedbackStyles);
  const own = useThemedStyles(themedStyles);
  const platforms = platformsLine(item.platforms);
  const shipped = item.status === 'fixed' ? fixedInLine(item.fixedIn) : '';
  return (
    <ScrollView contentContainerStyle={[styles.column, own.page]}>
      <View style={styles.line}>
        <KindChip kind={item.kind} />
        <Text numberOfLines={1} style={styles.hint}>
          {[boardStatusLabel(item), boardDate(item.createdAt)].filter(Boolean).join(' · ')}
        </Text>
      </View>
      <Text role="heading" style={styles.heading}>
        {item.title}
      </Text>
      {hasOwnDetails(item) && (
        <Text selectable style={styles.text}>
          {item.details}
        </Text>
      )}
      {platforms !== '' && <Text style={styles.hint}>{t('On {platforms}', { platforms })}</Text>}
      {shipped !== '' && <Text style={[styles.hint, own.shipped]}>{t('Shipped in {shipped}', { shipped })}</Text>}
      {item.ownerNote && (
        <View style={own.reply}>
          <Text style={own.replied}>{t('Reply from Kinzo')}</Text>
          <Text selectable style={styles.text}>
            {item.ownerNote}
          </Text>
        </View>
      )}
      <BoardVotes row item={item} onVote={onVote} />
    </ScrollView>
  );
}

const themedStyles = themed((colors) => ({
  page: { padding: spacing.lg },
  box: { borderRadius: radius.lg, backgroundColor: 'rgba(255, 255, 255, 0.04)' },
  entry: { padding: spacing.md },
  vote: {
    minWidth: 52,
    minHeight: 36,
    flexDirection: 'row',
    alignItems: 'center',
    justifyContent: 'center',
    gap: 3,
    paddingHorizontal: spacing.sm,
    borderWidth: 1,
    borderColor: colors.border,
    borderRadius: radius.md,
  },
  red: { color: RED, backgroundColor: 'rgba(248, 113, 113, 0.14)', borderColor: 'rgba(248, 113, 113, 0.7)' },
  replied: { color: colors.primary, fontSize: 12, fontWeight: '700' },
  shipped: { color: '#34d399' },
  reply: {
    gap: spacing.xs,
    padding: spacing.md,
    borderStartWidth: 3,
    borderColor: colors.primary,
    borderRadius: radius.md,
    backgroundColor: colors.primaryMuted,
  },
}));
