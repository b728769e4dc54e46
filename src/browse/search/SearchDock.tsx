import { type ComponentRef, type ReactNode, type Ref, useEffect, useRef, useState } from 'react';
import { Pressable, TextInput, View } from 'react-native';
import { useStore } from 'zustand';
import { t } from '#/i18n/messages';
import { useReducedMotion } from '#/platform/device/motion';
import { hasFinePointer } from '#/platform/input/pointer';
import { transition } from '#/platform/views/transitions';
import { INVISIBLE, NO_FOCUS_OUTLINE, NO_HOVER_EFFECT } from '#/platform/views/viewStyles';
import { RoundButton } from '#/ui/form/RoundButton';
import { Search as SearchIcon, X } from '#/ui/icons/icons';
import { radius } from '#/ui/theme/layoutTokens';
import { motion } from '#/ui/theme/motion';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';
import type { Search } from './searchStore';

const SIZE = 46;

interface SearchDockProps {
  search: Search;
  isOpen: boolean;
  onOpenChange: (isOpen: boolean) => void;
  /** Shown beside the button while the field is closed. */
  children: ReactNode;
}

interface SearchFieldProps {
  search: Search;
  onLeftEmpty: () => void;
  ref: Ref<ComponentRef<typeof TextInput>>;
}

/** A component of its own, so that typing re-renders only the field. */
function SearchField({ search, onLeftEmpty, ref }: SearchFieldProps) {
  const styles = useThemedStyles(themedStyles);
  const { textSecondary, primary } = useThemeColors();
  const text = useStore(search.store, (state) => state.text);
  return (
    <TextInput
      ref={ref}
      // Phone browsers only open the keyboard if the field gets focus during the press that shows it.
      autoFocus
      role="searchbox"
      aria-label={t('Search movies & shows...')}
      placeholder={t('Search movies & shows...')}
      placeholderTextColor={textSecondary}
      selectionColor={primary}
      value={text}
      onChangeText={search.setText}
      onSubmitEditing={search.submit}
      onBlur={() => search.store.getState().text === '' && onLeftEmpty()}
      returnKeyType="search"
      // On a phone, this closes the keyboard. At a computer, the text can be replaced at once.
      submitBehavior={hasFinePointer() ? 'submit' : 'blurAndSubmit'}
      autoCorrect={false}
      autoCapitalize="none"
      style={styles.field}
    />
  );
}

/** A round button that grows into the search field. */
export function SearchDock({ search, isOpen, onOpenChange, children }: SearchDockProps) {
  const styles = useThemedStyles(themedStyles);
  const { text: textColor, primary } = useThemeColors();
  const still = useReducedMotion();
  const [width, setWidth] = useState(SIZE);
  const opener = useRef<ComponentRef<typeof View>>(null);
  const field = useRef<ComponentRef<typeof TextInput>>(null);
  const wasCleared = useRef(false);
  // The focused button disappeared with the field, so focus returns to the search button.
  useEffect(() => {
    if (!isOpen && wasCleared.current) opener.current?.focus();
    wasCleared.current = false;
  }, [isOpen]);
  const close = () => {
    wasCleared.current = true;
    search.clear();
    onOpenChange(false);
  };

  return (
    <View
      style={styles.dock}
      onLayout={({ nativeEvent }) => nativeEvent.layout.width > 0 && setWidth(nativeEvent.layout.width)}
    >
      <View style={[styles.box, { width: isOpen ? width : SIZE }, !still && growing]}>
        {/* Stays mounted: if the focused button disappeared, Orca wouldn't notice that the field gets the focus. */}
        <Pressable
          ref={opener}
          role="button"
          tabIndex={isOpen ? -1 : 0}
          aria-label={t('Search movies & shows...')}
          onPress={() => (isOpen ? field.current?.focus() : onOpenChange(true))}
          style={styles.icon}
          {...(isOpen && NO_HOVER_EFFECT)}
        >
          <SearchIcon size={20} color={isOpen ? primary : textColor} />
        </Pressable>
        {isOpen && (
          <>
            <SearchField ref={field} search={search} onLeftEmpty={() => onOpenChange(false)} />
            <RoundButton bare icon={X} label={t('Clear search')} size={SIZE - 4} onPress={close} />
          </>
        )}
      </View>
      <View aria-hidden={isOpen} style={[styles.beside, isOpen && styles.covered, !still && fading]}>
        {children}
      </View>
    </View>
  );
}

const growing = transition(200, { width: motion.ease });
const fading = transition(120, { opacity: motion.ease });

const themedStyles = themed((colors) => ({
  dock: { height: SIZE, marginHorizontal: 16 },
  box: {
    zIndex: 1,
    flexDirection: 'row',
    alignItems: 'center',
    height: SIZE,
    borderRadius: radius.full,
    backgroundColor: colors.buttonSlate,
  },
  icon: { width: SIZE, height: SIZE, alignItems: 'center', justifyContent: 'center', borderRadius: radius.full },
  field: {
    flex: 1,
    minWidth: 0,
    height: SIZE,
    color: colors.text,
    fontSize: 16,
    ...NO_FOCUS_OUTLINE,
  },
  beside: { position: 'absolute', top: 0, start: SIZE + 6, end: 0, opacity: 1 },
  covered: { ...INVISIBLE, opacity: 0 },
}));
