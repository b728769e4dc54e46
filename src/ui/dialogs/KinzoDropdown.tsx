import { type ComponentRef, Fragment, useEffect, useId, useRef, useState } from 'react';
import {
  type LayoutChangeEvent,
  Pressable,
  ScrollView,
  type StyleProp,
  Text,
  useWindowDimensions,
  View,
  type ViewStyle,
} from 'react-native';
import { t } from '#/i18n/messages';
import { haptic } from '#/platform/input/haptics';
import { radius } from '#/ui/theme/layoutTokens';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';
import type { Icon } from '../icons/drawnIcon';
import { Check, ChevronDown } from '../icons/icons';
import { useTextHeight } from '../layout/useTextHeight';
import { NimboOverlay } from '../overlay/NimboOverlay';
import { type Anchor, dropdownGeometry } from './dropdownGeometry';
import { needsHeading } from './needsHeading';

export interface DropdownOption {
  id: string;
  label: string;
  /** Heading above consecutive options with the same `group`. */
  group?: string;
}

interface KinzoDropdownProps {
  options: readonly DropdownOption[];
  selectedId: string | undefined;
  onSelect: (id: string) => void;
  icon?: Icon;
  /** Minimum width of the menu, not of the pill. */
  minWidth?: number;
  style?: StyleProp<ViewStyle>;
  compact?: boolean;
}

const ROW_HEIGHT = 44;
const HEADING_HEIGHT = 28;
const LIST_PADDING = 6;
const LIST_GAP = 2;
const BORDER = 1;
/** The menu is at least this much wider than the pill, for the check mark beside the chosen option. */
const MARK_ROOM = 28;

/** The button's position. An outdated one is kept, with `isCurrent` false, so that a closing menu doesn't move. */
interface MenuPlace {
  anchor: Anchor | undefined;
  isCurrent: boolean;
}

/** A pill that shows the current choice and opens a menu of all options. */
export function KinzoDropdown({
  options,
  selectedId,
  onSelect,
  icon: PillIcon,
  minWidth = 150,
  style,
  compact = false,
}: KinzoDropdownProps) {
  const styles = useThemedStyles(themedStyles);
  const { textSecondary, primary } = useThemeColors();
  const { width, height } = useWindowDimensions();
  const pill = useRef<ComponentRef<typeof View>>(null);
  const list = useRef<ComponentRef<typeof ScrollView>>(null);
  const menuId = useId();
  // React Native Web passes `aria-controls` on, but its types lack it.
  const controls: object = { 'aria-controls': menuId };
  // `measureInWindow` is asynchronous. Results of earlier calls are dropped.
  const measurement = useRef(0);
  const [isOpen, setOpen] = useState(false);
  const [place, setPlace] = useState<MenuPlace>({ anchor: undefined, isCurrent: false });
  const selected = options.find((option) => option.id === selectedId) ?? options[0];

  const measure = (onMeasured?: () => void) => {
    const own = ++measurement.current;
    pill.current?.measureInWindow((x, y, w, h) => {
      if (own !== measurement.current || w <= 0 || h <= 0) return;
      setPlace({ anchor: { x, y, w, h }, isCurrent: true });
      onMeasured?.();
    });
  };

  const close = () => {
    measurement.current++;
    setOpen(false);
  };

  // biome-ignore lint/correctness/useExhaustiveDependencies: rotating or resizing the window closes the menu
  useEffect(
    () => () => {
      measurement.current++;
      setOpen(false);
      setPlace((last) => ({ ...last, isCurrent: false }));
    },
    [width, height],
  );

  const headings = options.filter((_, index) => needsHeading(options, index, 'group')).length;
  const expectedHeight =
    useTextHeight(options.length * ROW_HEIGHT + headings * HEADING_HEIGHT) +
    2 * (LIST_PADDING + BORDER) +
    LIST_GAP * Math.max(0, options.length + headings - 1);
  const leastWidth = Math.max(minWidth, (place.anchor?.w ?? 0) + MARK_ROOM);
  const frame = dropdownGeometry(width, height, place.anchor, leastWidth, expectedHeight);
  /** Scrolls no further than needed to show the selected option and the next one. */
  const showSelected = ({ nativeEvent: { layout } }: LayoutChangeEvent) =>
    list.current?.scrollTo({ y: Math.max(0, layout.y + 2 * layout.height - frame.maxHeight), animated: false });

  return (
    <>
      <Pressable
        ref={pill}
        role="combobox"
        aria-label={selected?.label ?? t('Select option')}
        aria-expanded={isOpen}
        {...controls}
        aria-disabled={options.length === 0}
        disabled={options.length === 0}
        onPressIn={() => isOpen || measure()}
        onPress={() => (place.isCurrent ? setOpen(true) : measure(() => setOpen(true)))}
        style={[styles.pill, compact && styles.compactPill, style]}
      >
        {PillIcon && <PillIcon size={compact ? 13 : 14} strokeWidth={2} color={textSecondary} />}
        <Text
          numberOfLines={1}
          adjustsFontSizeToFit={compact}
          minimumFontScale={0.85}
          style={[styles.pillLabel, compact && styles.compactLabel]}
        >
          {selected?.label ?? ''}
        </Text>
        <ChevronDown size={14} strokeWidth={2} color={textSecondary} />
      </Pressable>
      <NimboOverlay
        visible={isOpen}
        onRequestClose={close}
        variant="raw"
        aria-label={t('Select option')}
        surfaceStyle={[styles.menu, frame]}
      >
        <ScrollView
          ref={list}
          bounces={false}
          // Not in the style sheet, which would scale it on tablets: `expectedHeight` uses the unscaled value.
          contentContainerStyle={{ padding: LIST_PADDING }}
        >
          <View id={menuId} role="radiogroup" style={styles.rows}>
            {options.map((option, index) => {
              const isSelected = option === selected;
              return (
                <Fragment key={option.id}>
                  {needsHeading(options, index, 'group') && <Text style={styles.heading}>{option.group}</Text>}
                  <Pressable
                    role="radio"
                    aria-checked={isSelected}
                    aria-label={option.label}
                    onLayout={isSelected ? showSelected : undefined}
                    style={[styles.row, isSelected && styles.selectedRow]}
                    onPress={(event) => {
                      event.stopPropagation();
                      if (!isSelected) {
                        haptic('selection');
                        onSelect(option.id);
                      }
                      close();
                    }}
                  >
                    {isSelected && <Check size={15} strokeWidth={2.4} color={primary} />}
                    <Text style={[styles.rowLabel, isSelected && styles.selectedLabel]}>{option.label}</Text>
                  </Pressable>
                </Fragment>
              );
            })}
          </View>
        </ScrollView>
      </NimboOverlay>
    </>
  );
}

const themedStyles = themed((colors) => ({
  pill: {
    flexDirection: 'row',
    alignItems: 'center',
    justifyContent: 'center',
    gap: 6,
    minHeight: 44,
    paddingVertical: 6,
    paddingHorizontal: 14,
    borderRadius: radius.full,
    backgroundColor: colors.buttonSlate,
  },
  compactPill: { minHeight: 40, paddingHorizontal: 10 },
  pillLabel: { flexShrink: 1, color: '#fff', fontSize: 14, fontWeight: '600' },
  compactLabel: { fontSize: 13 },
  menu: { position: 'absolute', borderRadius: radius.xl, borderWidth: BORDER, overflow: 'hidden' },
  rows: { gap: LIST_GAP },
  heading: {
    minHeight: HEADING_HEIGHT,
    paddingVertical: 6,
    paddingHorizontal: 12,
    color: 'rgba(255, 255, 255, 0.42)',
    fontSize: 11,
    fontWeight: '700',
    letterSpacing: 0,
    textTransform: 'uppercase',
  },
  row: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: 8,
    minHeight: ROW_HEIGHT,
    paddingVertical: 10,
    paddingHorizontal: 12,
    borderRadius: radius.lg,
  },
  selectedRow: { backgroundColor: colors.primaryMuted },
  rowLabel: { flex: 1, color: 'rgba(255, 255, 255, 0.86)', fontSize: 14, fontWeight: '600' },
  selectedLabel: { color: colors.primary },
}));
