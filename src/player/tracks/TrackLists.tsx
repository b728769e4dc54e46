import { LegendList, type LegendListRef } from '@legendapp/list/react-native';
import { useRef, useState } from 'react';
import { ScrollView, Text, View } from 'react-native';
import { t } from '#/i18n/messages';
import {
  ALL_CHIP,
  type AudioPanelEntry,
  audioLanguageChipsShown,
  audioLine1,
  defaultLanguageChip,
  filterByLanguage,
  languageChips,
  resolveChip,
  type SubtitleBadge,
  type SubtitlePanelEntry,
  showTimingAdjustedRow,
  sortAudioEntries,
  subtitleBadges,
  subtitleLine1,
  subtitlePanelView,
} from '#/subtitles/panel/trackPanelModel';
import { NimboButton } from '#/ui/controls/NimboButton';
import { useIgnoreEarlyPresses } from '#/ui/layout/useIgnoreEarlyPresses';
import { themed, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { type ChoiceDetail, PanelChoice } from '../panels/PanelChoice';
import { PanelNote } from '../panels/PanelNote';
import { ChipRow } from './LanguageMenu';
import { Segmented } from './Segmented';

interface ListProps<Entry> {
  entries: readonly Entry[];
  /** Languages in order of preference. */
  preferred: readonly string[];
  selected: string | null;
  onSelect: (key: string) => void;
}

export function AudioList({ entries, preferred, selected, onSelect }: ListProps<AudioPanelEntry>) {
  const [chosenLanguage, setChosenLanguage] = useState(ALL_CHIP);
  const [menuOpen, setMenuOpen] = useState(false);
  if (entries.length === 0) return <PanelNote text={t('This video has no audio tracks to choose from.')} />;
  const languages = audioLanguageChipsShown(entries.length) ? languageChips(entries, preferred) : [];
  const language = resolveChip(languages, chosenLanguage);
  return (
    <>
      <ChipRow
        languages={languages}
        shownId={language}
        onChoose={setChosenLanguage}
        menuOpen={menuOpen}
        onMenuOpen={setMenuOpen}
      />
      <ScrollView role="radiogroup" showsVerticalScrollIndicator={false}>
        {filterByLanguage(sortAudioEntries(entries, preferred), language).map((entry) => (
          <PanelChoice
            key={entry.key}
            title={audioLine1(entry)}
            active={entry.id === selected}
            onPress={() => onSelect(entry.id)}
          />
        ))}
      </ScrollView>
    </>
  );
}

const BADGE_TONES: Partial<Record<SubtitleBadge['kind'], ChoiceDetail['tone']>> = {
  source: 'bright',
  forced: 'warning',
  sdh: 'warning',
};

const keyOf = ({ key }: SubtitlePanelEntry) => key;

interface SubtitleListProps extends ListProps<SubtitlePanelEntry> {
  syncActive: boolean;
  onUndoSync: () => void;
}

export function SubtitleList({ entries, preferred, selected, onSelect, syncActive, onUndoSync }: SubtitleListProps) {
  const styles = useThemedStyles(themedStyles);
  const [pinnedKey] = useState(selected);
  const [source, setSource] = useState(ALL_CHIP);
  const [chosenLanguage, setChosenLanguage] = useState<string>();
  const [menuOpen, setMenuOpen] = useState(false);
  const language = chosenLanguage ?? defaultLanguageChip(entries, preferred, selected);
  const view = subtitlePanelView({ entries, preferred, pinnedKey, source, language });
  const list = useRef<LegendListRef>(null);
  useIgnoreEarlyPresses(list, view.rows, keyOf);
  // The text says "yet", since add-ons may still be searching.
  if (entries.length === 0) return <PanelNote text={t('No subtitles found yet.')} />;

  return (
    <>
      <ChipRow
        languages={view.languageChips}
        shownId={view.language}
        onChoose={setChosenLanguage}
        menuOpen={menuOpen}
        onMenuOpen={setMenuOpen}
      >
        {view.sourceChips.length > 0 && (
          <Segmented
            label={t('Source')}
            chips={view.sourceChips}
            chosen={view.source}
            onChoose={(id) => {
              setSource(id);
              setMenuOpen(false);
            }}
          />
        )}
      </ChipRow>
      <View role="radiogroup" aria-label={t('Subtitles')} style={styles.list}>
        <LegendList
          ref={list}
          data={view.rows}
          extraData={`${selected}|${syncActive}`}
          keyExtractor={keyOf}
          estimatedItemSize={58}
          showsVerticalScrollIndicator={false}
          style={styles.list}
          renderItem={({ item }) => (
            <>
              <PanelChoice
                title={subtitleLine1(item)}
                details={subtitleBadges(item).map(({ kind, text }) => ({ text, tone: BADGE_TONES[kind] }))}
                active={item.key === selected}
                onPress={() => onSelect(item.key)}
              />
              {showTimingAdjustedRow(item.key, selected, syncActive) && (
                <View aria-live="polite" style={styles.adjusted}>
                  <Text style={styles.adjustedText}>{t('Timing adjusted')}</Text>
                  <NimboButton
                    kind="text"
                    label={t('Undo')}
                    accessibilityLabel={t('Undo subtitle timing adjustment')}
                    onPress={onUndoSync}
                    style={styles.undo}
                  />
                </View>
              )}
            </>
          )}
        />
      </View>
    </>
  );
}

const themedStyles = themed((colors) => ({
  list: { flex: 1 },
  adjusted: {
    flexDirection: 'row',
    alignItems: 'center',
    justifyContent: 'space-between',
    marginTop: -6,
    paddingStart: 12,
  },
  adjustedText: { color: colors.textSecondary, fontSize: 12, fontWeight: '600' },
  undo: { minWidth: 64 },
}));
