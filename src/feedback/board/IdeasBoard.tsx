import { useEffect, useState } from 'react';
import { ActivityIndicator, ScrollView, StyleSheet, Text, View } from 'react-native';
import { useStore } from 'zustand';
import { useWhenOnline } from '#/core/requests/useWhenOnline';
import { t } from '#/i18n/messages';
import { NimboButton } from '#/ui/controls/NimboButton';
import { FormField } from '#/ui/form/FormField';
import { Search } from '#/ui/icons/icons';
import { SettingsModal } from '#/ui/settingRows/SettingsModal';
import { spacing } from '#/ui/theme/layoutTokens';
import { useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { feedbackStyles } from '../feedbackStyles';
import { feedbackUi } from '../feedbackUi';
import { BoardGroup, BoardItemView } from './BoardEntries';
import { type BoardItem, groupBoard } from './boardModel';
import { boardService } from './boardService';
import { createBoardStore } from './boardStore';

const SEARCH_DELAY_MS = 350;

export function IdeasBoard({ visible, signedIn }: { visible: boolean; signedIn: boolean }) {
  const styles = useThemedStyles(feedbackStyles);
  const { primary } = useThemeColors();
  const [board] = useState(() => createBoardStore(boardService));
  const { items, failed, note, openId } = useStore(board.store);
  const [query, setQuery] = useState('');
  const [searchTerm, setSearchTerm] = useState('');

  useEffect(() => {
    const timer = setTimeout(() => setSearchTerm(query), SEARCH_DELAY_MS);
    return () => clearTimeout(timer);
  }, [query]);
  useEffect(() => {
    if (visible) void board.load(searchTerm);
    else board.hide();
  }, [board, visible, searchTerm]);
  useWhenOnline(() => {
    if (visible && failed) void board.load(searchTerm);
  });

  const opened = items?.find(({ id }) => id === openId);
  const groups = groupBoard(items ?? []);
  const vote = (item: BoardItem, pressed: 1 | -1) => void board.vote(item, pressed, signedIn);
  return (
    <SettingsModal
      fullHeight
      ownScroll
      visible={visible}
      title={t('Ideas & bugs')}
      onClose={feedbackUi.closeBoard}
      back={opened && { label: t('Back to the list'), onPress: () => board.open(null) }}
    >
      {note && (
        <Text role="alert" style={[styles.hint, styles.tinted, own.note]}>
          {note}
        </Text>
      )}
      {opened && <BoardItemView item={opened} onVote={vote} />}
      {/* Hidden instead of unmounted, so that the list keeps its state. */}
      <View style={[styles.grow, opened && own.hidden]}>
        <View style={own.search}>
          <FormField
            label={t('Search ideas and bugs')}
            icon={Search}
            value={query}
            onChangeText={setQuery}
            returnKeyType="search"
            autoCorrect={false}
          />
        </View>
        <ScrollView
          keyboardShouldPersistTaps="handled"
          showsVerticalScrollIndicator={false}
          contentContainerStyle={own.list}
        >
          {!items && <ActivityIndicator aria-label={t('Ideas & bugs')} color={primary} style={styles.centred} />}
          {items && groups.length === 0 && (
            <View style={styles.centred}>
              <Text role="status" style={[styles.hint, styles.middle]}>
                {failed ? t("Couldn't load the board. Check your connection and try again.") : t('Nothing here yet.')}
              </Text>
              {failed && <NimboButton kind="secondary" label={t('Try again')} onPress={() => board.load(searchTerm)} />}
            </View>
          )}
          {groups.map((group) => (
            <BoardGroup key={group.id} label={group.label} items={group.items} onOpen={board.open} onVote={vote} />
          ))}
        </ScrollView>
      </View>
    </SettingsModal>
  );
}

const own = StyleSheet.create({
  note: { paddingHorizontal: spacing.lg, paddingVertical: spacing.sm },
  search: { padding: spacing.lg, paddingBottom: spacing.sm },
  list: { gap: spacing.lg, padding: spacing.lg, paddingTop: spacing.sm },
  hidden: { display: 'none' },
});
