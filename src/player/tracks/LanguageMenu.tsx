import { type ComponentRef, type ReactNode, useEffect, useEffectEvent, useRef } from 'react';
import { Pressable, ScrollView, Text, useWindowDimensions, View } from 'react-native';
import { t } from '#/i18n/messages';
import { onBackPress } from '#/platform/input/back';
import type { PanelChip } from '#/subtitles/panel/trackPanelModel';
import { Check, ChevronDown } from '#/ui/icons/icons';
import { radius } from '#/ui/theme/layoutTokens';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';

const ROW_HEIGHT = 44;

interface LanguageProps {
  languages: readonly PanelChip[];
  shownId: string;
  onChoose: (id: string) => void;
}

interface ChipRowProps extends LanguageProps {
  menuOpen: boolean;
  onMenuOpen: (open: boolean) => void;
  /** Shown at the start of the row. */
  children?: ReactNode;
}

/** Filters above a list of tracks, with a language menu at the end. */
export function ChipRow({ languages, shownId, onChoose, menuOpen, onMenuOpen, children }: ChipRowProps) {
  const styles = useThemedStyles(themedStyles);
  const colors = useThemeColors();
  const shown = languages.find(({ id }) => id === shownId) ?? languages[0];
  if (!shown && !children) return null;
  return (
    <View style={styles.row}>
      {children}
      {shown && (
        <Pressable
          role="button"
          aria-expanded={menuOpen}
          aria-label={t('Language: {label}, {count}', { label: shown.label, count: String(shown.count) })}
          hitSlop={{ top: 4, bottom: 4 }}
          onPress={() => onMenuOpen(!menuOpen)}
          style={styles.select}
        >
          <Text numberOfLines={1} style={styles.selectLabel}>{`${shown.label} (${shown.count})`}</Text>
          <ChevronDown size={14} color={colors.iconStrong} />
        </Pressable>
      )}
      {shown && menuOpen && (
        <LanguageMenu
          languages={languages}
          shownId={shown.id}
          onChoose={(id) => {
            onChoose(id);
            onMenuOpen(false);
          }}
          onClose={() => onMenuOpen(false)}
        />
      )}
    </View>
  );
}

function LanguageMenu({ languages, shownId, onChoose, onClose }: LanguageProps & { onClose: () => void }) {
  const styles = useThemedStyles(themedStyles);
  const colors = useThemeColors();
  const { height } = useWindowDimensions();
  const scroller = useRef<ComponentRef<typeof ScrollView>>(null);
  const close = useEffectEvent(() => {
    onClose();
    return true;
  });
  // Back closes only this menu: its handler is called before the panel's, which was registered earlier.
  useEffect(() => onBackPress(() => close()), []);
  const showChosenThird = () => {
    const index = languages.findIndex(({ id }) => id === shownId);
    scroller.current?.scrollTo({ y: Math.max(0, index - 2) * ROW_HEIGHT, animated: false });
  };
  return (
    <View style={[styles.menu, { maxHeight: Math.min(6 * ROW_HEIGHT, Math.round(height * 0.45)) }]}>
      <ScrollView ref={scroller} role="radiogroup" onLayout={showChosenThird}>
        {languages.map(({ id, label, count }) => (
          <Pressable
            key={id}
            role="radio"
            aria-checked={id === shownId}
            onPress={() => onChoose(id)}
            style={styles.option}
          >
            <Text numberOfLines={1} style={[styles.optionLabel, id === shownId && styles.chosenLabel]}>
              {label}
            </Text>
            <Text style={styles.count}>{count}</Text>
            <View style={styles.check}>{id === shownId && <Check size={16} color={colors.primary} />}</View>
          </Pressable>
        ))}
      </ScrollView>
    </View>
  );
}

const themedStyles = themed((colors) => ({
  row: { zIndex: 1, flexDirection: 'row', flexWrap: 'wrap', alignItems: 'center', gap: 6, marginBottom: 10 },
  select: {
    height: 36,
    maxWidth: '100%',
    flexDirection: 'row',
    alignItems: 'center',
    gap: 4,
    marginStart: 'auto',
    paddingHorizontal: 12,
    borderRadius: radius.full,
    backgroundColor: colors.popupButton,
  },
  selectLabel: { flexShrink: 1, color: colors.text, fontSize: 12, fontWeight: '700' },
  menu: {
    position: 'absolute',
    top: '100%',
    end: 0,
    minWidth: 220,
    marginTop: 4,
    borderRadius: radius.lg,
    borderWidth: 1,
    borderColor: colors.border,
    backgroundColor: colors.elevatedBackground,
    overflow: 'hidden',
  },
  option: {
    height: ROW_HEIGHT,
    flexDirection: 'row',
    alignItems: 'center',
    gap: 10,
    paddingHorizontal: 14,
    outlineOffset: -2,
  },
  optionLabel: { flex: 1, color: colors.text, fontSize: 14, fontWeight: '600' },
  chosenLabel: { color: colors.primary },
  count: { color: colors.textSecondary, fontSize: 12, fontVariant: ['tabular-nums'] },
  check: { width: 16 },
}));
