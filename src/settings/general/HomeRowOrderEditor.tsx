import { type ComponentRef, useRef, useState } from 'react';
import { type GestureResponderEvent, Pressable, ScrollView, StyleSheet, Text, View } from 'react-native';
import { useProfiles } from '#/account/ProfileProvider';
import { useAddons } from '#/addons/AddonProvider';
import { buildHomeCatalogRows } from '#/addons/catalogs/catalogRowService';
import { migrateRowIds } from '#/addons/catalogs/catalogRows';
import { withServerContinuePlaced } from '#/browse/home/homeFeed';
import { useSettings } from '#/core/settings/SettingsProvider';
import {
  homeRowLabel,
  moveHomeRow,
  normalizeHiddenHomeRows,
  normalizeHomeRowOrder,
  STATIC_HOME_ROW_IDS,
  toggleHiddenHomeRow,
} from '#/core/settings/values/homeRowOrder';
import { t } from '#/i18n/messages';
import { useMediaServerHomeRowLabels } from '#/mediaservers/home/useMediaServerHomeRows';
import { useScrollAnchor } from '#/platform/views/scrolling';
import { KinzoSwitch } from '#/ui/controls/KinzoSwitch';
import type { Icon } from '#/ui/icons/drawnIcon';
import { ChevronDown, ChevronUp } from '#/ui/icons/icons';
import { withAlpha } from '#/ui/theme/colors';
import { radius, spacing } from '#/ui/theme/layoutTokens';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';

/** Editor for the order and visibility of Home's rows. Saves every change at once. */
export function HomeRowOrderEditor() {
  const styles = useThemedStyles(themedStyles);
  const { settings, updateSettings } = useSettings();
  const addons = useAddons((state) => state.addons);
  const isKid = useProfiles((state) => state.isKidMode);
  const catalogs = buildHomeCatalogRows(addons, isKid);
  const titles = {
    ...Object.fromEntries(catalogs.map(({ key, title }) => [key, title])),
    ...useMediaServerHomeRowLabels(),
  };
  const sources = new Map(catalogs.map(({ key, addonName }) => [key, addonName]));
  const rowIds = [...STATIC_HOME_ROW_IDS, ...Object.keys(titles)];
  const chosen = normalizeHomeRowOrder(migrateRowIds(settings.homeRowOrder, catalogs), rowIds);
  const order = withServerContinuePlaced(chosen, settings.homeRowOrder);
  const hidden = normalizeHiddenHomeRows(migrateRowIds(settings.hiddenHomeRows, catalogs), rowIds);
  const scroller = useRef<ComponentRef<typeof ScrollView>>(null);
  const anchorScroll = useScrollAnchor(scroller);
  // The list keeps its first height, even if `anchorScroll` adds space below the last row.
  const [firstHeight, setFirstHeight] = useState<number>();
  const move = (id: string, step: -1 | 1, { currentTarget }: GestureResponderEvent) => {
    anchorScroll(currentTarget);
    updateSettings({ homeRowOrder: moveHomeRow(order, id, step) });
  };

  return (
    <ScrollView
      ref={scroller}
      showsVerticalScrollIndicator={false}
      onContentSizeChange={(_, height) => setFirstHeight((first) => first ?? height)}
      style={{ maxHeight: firstHeight }}
      contentContainerStyle={styles.body}
    >
      <Text role="heading" style={styles.heading}>
        {t('Homepage customization')}
      </Text>
      <Text style={styles.note}>{t('Order and hide the rows shown on your home screen')}</Text>
      <View role="list" style={styles.list}>
        {order.map((id, index) => {
          const label = homeRowLabel(id, titles);
          return (
            <View key={id} role="listitem" style={styles.item}>
              <Text style={styles.position}>{index + 1}</Text>
              <View style={styles.names}>
                <Text numberOfLines={2} style={styles.label}>
                  {label}
                </Text>
                {sources.has(id) && (
                  <Text numberOfLines={1} style={styles.note}>
                    {sources.get(id)}
                  </Text>
                )}
              </View>
              <KinzoSwitch
                label={label}
                value={!hidden.includes(id)}
                onChange={() => updateSettings({ hiddenHomeRows: toggleHiddenHomeRow(hidden, id) })}
              />
              <MoveButton
                icon={ChevronUp}
                label={t('Move {label} up', { label })}
                disabled={index === 0}
                onPress={(event) => move(id, -1, event)}
              />
              <MoveButton
                icon={ChevronDown}
                label={t('Move {label} down', { label })}
                disabled={index === order.length - 1}
                onPress={(event) => move(id, 1, event)}
              />
            </View>
          );
        })}
      </View>
    </ScrollView>
  );
}

interface MoveButtonProps {
  icon: Icon;
  label: string;
  disabled: boolean;
  onPress: (event: GestureResponderEvent) => void;
}

function MoveButton({ icon: Arrow, label, disabled, onPress }: MoveButtonProps) {
  const styles = useThemedStyles(themedStyles);
  const { text } = useThemeColors();
  return (
    <Pressable
      role="button"
      aria-label={label}
      disabled={disabled}
      onPress={onPress}
      style={[styles.move, disabled && styles.disabled]}
    >
      <Arrow size={16} color={text} />
    </Pressable>
  );
}

const themedStyles = themed((colors) => ({
  body: { padding: spacing.lg, paddingBottom: 28 },
  heading: { marginBottom: 2, color: colors.text, fontSize: 15, fontWeight: '700' },
  note: { color: colors.textSecondary, fontSize: 12 },
  list: { gap: 8, marginTop: 14 },
  item: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: 8,
    minHeight: 46,
    padding: 8,
    borderWidth: StyleSheet.hairlineWidth,
    borderColor: colors.border,
    borderRadius: radius.md,
    backgroundColor: 'rgba(255, 255, 255, 0.03)',
  },
  position: {
    width: 28,
    borderRadius: radius.full,
    backgroundColor: withAlpha(colors.primary, 0.1),
    color: colors.primary,
    fontSize: 12,
    fontWeight: '800',
    lineHeight: 28,
    textAlign: 'center',
    overflow: 'hidden',
  },
  names: { flex: 1, minWidth: 0, gap: 1 },
  label: { color: colors.text, fontSize: 14, fontWeight: '600' },
  move: {
    width: 32,
    height: 32,
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: radius.full,
    backgroundColor: 'rgba(255, 255, 255, 0.07)',
  },
  disabled: { opacity: 0.35 },
}));
