import { type ComponentRef, Fragment, type ReactNode, useRef } from 'react';
import { type LayoutChangeEvent, Pressable, ScrollView, Text, useWindowDimensions, View } from 'react-native';
import { t } from '#/i18n/messages';
import { radius } from '#/ui/theme/layoutTokens';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';
import type { Icon } from '../icons/drawnIcon';
import { Check, Circle, X } from '../icons/icons';
import { NimboOverlay } from '../overlay/NimboOverlay';
import { needsHeading } from './needsHeading';
import { SheetHandle } from './SheetHandle';

export interface SheetOption {
  id: string;
  label: string;
  description?: string;
  /** The option's current value, at the end of the row. */
  value?: string;
  icon?: Icon;
  /** Heading above consecutive options with the same `section`. */
  section?: string;
}

interface KinzoOptionSheetProps {
  visible: boolean;
  title: string;
  subtitle?: string;
  options: readonly SheetOption[];
  selectedId: string | undefined;
  /** Called for every press, also on the selected one. The owner closes the sheet, or keeps it open. */
  onSelect: (id: string) => void;
  onClose: () => void;
  footer?: ReactNode;
}

/** Keeps about two options visible above the selected one. */
const ROOM_ABOVE_SELECTED = 150;

/** A single choice among options with descriptions. */
export function KinzoOptionSheet(props: KinzoOptionSheetProps) {
  const { visible, title, subtitle, options, selectedId, onSelect, onClose, footer } = props;
  const styles = useThemedStyles(themedStyles);
  const { iconStrong } = useThemeColors();
  const { width, height } = useWindowDimensions();
  const list = useRef<ComponentRef<typeof ScrollView>>(null);
  const showSelected = ({ nativeEvent }: LayoutChangeEvent) =>
    list.current?.scrollTo({ y: Math.max(0, nativeEvent.layout.y - ROOM_ABOVE_SELECTED), animated: false });
  const isLandscape = width > height;
  const size = {
    width: Math.min(width - 32, isLandscape ? 560 : 420),
    maxHeight: Math.round(height * (isLandscape ? 0.76 : 0.72)),
  };

  return (
    <NimboOverlay
      visible={visible}
      onRequestClose={onClose}
      variant="dialog"
      aria-label={title}
      containerStyle={styles.container}
      surfaceStyle={[styles.surface, size]}
    >
      <View style={styles.column}>
        <SheetHandle style={styles.handle} />
        <View style={styles.header}>
          <View style={styles.texts}>
            <Text role="heading" style={styles.title}>
              {title}
            </Text>
            {subtitle ? <Text style={styles.subtitle}>{subtitle}</Text> : null}
          </View>
          <Pressable role="button" aria-label={t('Close')} style={styles.close} onPress={onClose}>
            <X size={18} strokeWidth={2} color={iconStrong} />
          </Pressable>
        </View>
        <ScrollView
          ref={list}
          showsVerticalScrollIndicator={false}
          style={styles.list}
          contentContainerStyle={styles.listContent}
        >
          <View role="radiogroup" aria-label={title} style={styles.rows}>
            {options.map((option, index) => (
              <Fragment key={option.id}>
                {needsHeading(options, index, 'section') && <Text style={styles.section}>{option.section}</Text>}
                <OptionRow
                  option={option}
                  isSelected={option.id === selectedId}
                  onPress={() => onSelect(option.id)}
                  onSelectedLayout={showSelected}
                />
              </Fragment>
            ))}
          </View>
        </ScrollView>
        {footer ? <View style={styles.footer}>{footer}</View> : null}
      </View>
    </NimboOverlay>
  );
}

interface OptionRowProps {
  option: SheetOption;
  isSelected: boolean;
  onPress: () => void;
  onSelectedLayout: (event: LayoutChangeEvent) => void;
}

function OptionRow({ option, isSelected, onPress, onSelectedLayout }: OptionRowProps) {
  const styles = useThemedStyles(themedStyles);
  const { primary, textDark, iconStrong } = useThemeColors();
  const { label, description, value, icon: OptionIcon = Circle } = option;
  return (
    <Pressable
      role="radio"
      aria-checked={isSelected}
      style={[styles.row, isSelected && styles.selectedRow]}
      onPress={onPress}
      onLayout={isSelected ? onSelectedLayout : undefined}
    >
      <View style={[styles.well, isSelected && styles.selectedWell]}>
        <OptionIcon size={16} strokeWidth={1.8} color={isSelected ? textDark : iconStrong} />
      </View>
      <View style={styles.texts}>
        <Text style={[styles.label, isSelected && styles.selectedText]}>{label}</Text>
        {description ? <Text style={styles.description}>{description}</Text> : null}
      </View>
      {value ? <Text style={[styles.value, isSelected && styles.selectedText]}>{value}</Text> : null}
      {isSelected && <Check size={18} strokeWidth={2.2} color={primary} />}
    </Pressable>
  );
}

const themedStyles = themed((colors) => ({
  container: { padding: 16 },
  surface: { borderRadius: radius.xl, borderWidth: 1, overflow: 'hidden' },
  column: { flexShrink: 1 },
  handle: { marginTop: 10 },
  header: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: 14,
    paddingHorizontal: 18,
    paddingTop: 16,
    paddingBottom: 12,
  },
  texts: { flex: 1 },
  title: { color: '#fff', fontSize: 18, fontWeight: '800' },
  subtitle: { color: 'rgba(255, 255, 255, 0.55)', fontSize: 12, marginTop: 4 },
  close: {
    width: 44,
    height: 44,
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: radius.full,
    backgroundColor: 'rgba(255, 255, 255, 0.08)',
  },
  list: { flexGrow: 0 },
  listContent: { paddingHorizontal: 12, paddingBottom: 12 },
  rows: { gap: 7 },
  section: {
    marginTop: 8,
    paddingHorizontal: 4,
    color: 'rgba(255, 255, 255, 0.42)',
    fontSize: 11,
    fontWeight: '800',
    textTransform: 'uppercase',
  },
  row: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: 12,
    minHeight: 58,
    paddingVertical: 10,
    paddingHorizontal: 12,
    borderRadius: radius.lg,
    borderWidth: 1,
    borderColor: 'rgba(255, 255, 255, 0.08)',
    backgroundColor: 'rgba(255, 255, 255, 0.045)',
  },
  selectedRow: { borderColor: colors.primary, backgroundColor: colors.primaryMuted },
  well: {
    width: 32,
    height: 32,
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: radius.full,
    backgroundColor: 'rgba(255, 255, 255, 0.08)',
  },
  selectedWell: { backgroundColor: colors.primary },
  label: { color: '#fff', fontSize: 14, fontWeight: '700' },
  selectedText: { color: colors.primary },
  description: { color: 'rgba(255, 255, 255, 0.52)', fontSize: 12, lineHeight: 16, marginTop: 3 },
  value: { maxWidth: '40%', color: 'rgba(255, 255, 255, 0.52)', fontSize: 12, fontWeight: '700' },
  footer: { paddingHorizontal: 18, paddingBottom: 16 },
}));
