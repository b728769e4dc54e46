import { type ComponentRef, useRef, useState } from 'react';
import { ActivityIndicator, Pressable, ScrollView, Text, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { type Message, message, t } from '#/i18n/messages';
import { useScrollAnchor } from '#/platform/views/scrolling';
import { accessibleLabel } from '#/ui/controls/accessibleLabel';
import { EmptyList } from '#/ui/controls/EmptyList';
import { Info, Package } from '#/ui/icons/icons';
import { BackButton } from '#/ui/navigation/BackButton';
import { useRouteParams } from '#/ui/navigation/routes';
import { radius, spacing } from '#/ui/theme/layoutTokens';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { useAddons } from '../AddonProvider';
import { addonService } from '../addonService';
import { TrackingConsentDialog } from '../consent/TrackingConsentDialog';
import { AddBar } from './AddBar';
import { AddonRow } from './AddonRow';
import { AddonsHeaderMenu } from './AddonsHeaderMenu';
import { HelpButton } from './HelpButton';
import { ExportAddonsDialog } from './importExport/ExportAddonsDialog';
import { ImportAddonsDialog } from './importExport/ImportAddonsDialog';
import { useAddBar } from './useAddBar';
import { useAddonSettingsPage } from './useAddonSettingsPage';
import { type UpdateProgress, useAddonUpdates } from './useAddonUpdates';
import { useInstalledList } from './useInstalledList';

const ABOUT_ADDONS = [
  message(
    'Addons are what Kinzo gets its content from. Each one you add can supply catalogs of titles, details about them, subtitles, or the sources a title can play from.',
  ),
  message(
    'You add an addon by pasting the link to its manifest, which usually ends in manifest.json, and pressing Add. If you add an addon you already have, it replaces the existing one and keeps its position and all of its switches.',
  ),
  message('Kinzo does not host or recommend any: what you add is entirely up to you.'),
];

const ABOUT_THE_LIST = [
  message(
    'The addon nearest the top is asked first, so its results appear before the others. Tap an addon to move it, update it or remove it.',
  ),
  message(
    'Each addon has a switch to turn it off completely. Inside, small chips show what it provides. Tapping a chip turns just that part off, so you can keep an addon’s sources while hiding its catalog rows, for example.',
  ),
];

const paragraphs = (texts: readonly Message[]) => texts.map((text) => t(text)).join('\n\n');

export function AddonsScreen() {
  const styles = useThemedStyles(themedStyles);
  const { primary } = useThemeColors();
  const insets = useSafeAreaInsets();
  const { focusAdd = false } = useRouteParams<'Addons'>() ?? {};
  const { addons, isLoading, pullFailed, toggleAddon, toggleAddonCapability } = useAddons();
  const addBar = useAddBar();
  const updates = useAddonUpdates();
  const list = useInstalledList();
  const settings = useAddonSettingsPage();
  const [opened, setOpened] = useState<'menu' | 'import' | 'export'>();
  const close = () => setOpened(undefined);
  const scroller = useRef<ComponentRef<typeof ScrollView>>(null);
  const anchorScroll = useScrollAnchor(scroller);

  const { consents } = addBar;
  const isEmpty = addons.length === 0;
  // On a new device, the account's list may still be loading, or have failed to load.
  const isUnknown = isEmpty && (isLoading || pullFailed);

  return (
    <View style={[styles.screen, { paddingTop: insets.top }]}>
      <View style={[styles.header, styles.column]}>
        <BackButton />
        <View style={styles.heading}>
          <Text role="heading" style={styles.title}>
            {t('Addons')}
          </Text>
          <HelpButton title={t('Addons')} body={paragraphs(ABOUT_ADDONS)} size={15} />
        </View>
        <AddonsHeaderMenu
          visible={opened === 'menu'}
          onOpen={() => setOpened('menu')}
          onClose={close}
          actions={[
            { key: 'import', label: t('Import a list'), onPress: () => setOpened('import') },
            { key: 'export', label: t('Export your list'), onPress: () => setOpened('export'), disabled: isEmpty },
            {
              key: 'update-all',
              label: t('Update all'),
              onPress: updates.updateAll,
              disabled: isEmpty || updates.isUpdatingAll,
            },
            ...(list.isDefaultMissing
              ? [{ key: 'restore', label: t('Restore defaults'), onPress: list.restore, disabled: isLoading }]
              : []),
          ]}
        />
      </View>
      <ScrollView
        ref={scroller}
        keyboardShouldPersistTaps="handled"
        contentContainerStyle={[styles.body, styles.column, { paddingBottom: insets.bottom + 32 }]}
      >
        <AddBar
          text={addBar.text}
          onText={addBar.setText}
          isAdding={addBar.isAdding}
          onAdd={addBar.add}
          autoFocus={focusAdd}
        />
        {pullFailed && (
          <Text role="status" style={styles.failure}>
            {t('Could not sync your addons. Showing what is saved on this device.')}
          </Text>
        )}
        {/* Always takes up space, so that the list doesn't move when the text appears. */}
        <View role="status" style={styles.loading}>
          {isLoading && (
            <>
              <ActivityIndicator size={14} color={primary} />
              <Text style={styles.loadingText}>
                {t(updates.isUpdatingAll ? 'Updating your addons' : 'Syncing your addons')}
              </Text>
            </>
          )}
        </View>
        {!isUnknown && addonService.getMetaAddons(addons).length === 0 && (
          <View style={styles.notice}>
            <Info size={18} color={primary} />
            <Text style={styles.noticeText}>
              {t(
                'No metadata addon installed. Kinzo is falling back to built-in metadata so titles still load. Install a metadata addon, or use Restore defaults.',
              )}
            </Text>
          </View>
        )}
        {isEmpty ? (
          !isUnknown && <NoAddons onRestore={list.isDefaultMissing ? list.restore : undefined} />
        ) : (
          <>
            <ListHeader
              count={addons.length}
              isUpdating={updates.isUpdatingAll}
              progress={updates.progress}
              onUpdateAll={updates.updateAll}
            />
            {addons.map((addon, index) => (
              <AddonRow
                key={addon.id}
                item={addon}
                index={index}
                count={addons.length}
                expanded={addon.id === list.expandedId}
                offForThisProfile={list.isOffForProfile(addon)}
                hasMultipleProfiles={list.hasMultipleProfiles}
                updating={updates.isUpdatingAll || addon.id === updates.updatingId}
                trackingConsent={consents.consentOf(addon)}
                onToggleExpanded={list.toggleExpanded}
                onToggleEnabled={toggleAddon}
                onToggleCapability={toggleAddonCapability}
                onToggleProfile={list.toggleProfile}
                onMove={(id, step, button) => {
                  anchorScroll(button);
                  list.move(id, step);
                }}
                onConfigure={settings.open}
                onUpdate={updates.update}
                onRemove={list.remove}
                onToggleConsent={consents.change}
              />
            ))}
          </>
        )}
      </ScrollView>
      <ImportAddonsDialog visible={opened === 'import'} onClose={close} />
      <ExportAddonsDialog visible={opened === 'export'} onClose={close} />
      <TrackingConsentDialog {...consents.dialog} />
    </View>
  );
}

interface ListHeaderProps {
  count: number;
  isUpdating: boolean;
  progress: UpdateProgress | undefined;
  onUpdateAll: () => void;
}

function ListHeader({ count, isUpdating, progress, onUpdateAll }: ListHeaderProps) {
  const styles = useThemedStyles(themedStyles);
  const label = progress
    ? t('Checking {current} of {total}', { current: progress.current, total: progress.total })
    : t(isUpdating ? 'Updating' : 'Update all');
  return (
    <View style={styles.listHeader}>
      <Text style={styles.count}>
        {count === 1
          ? t('1 addon')
          : t('{lengthCount, plural, one {{length} addon} other {{length} addons}}', {
              length: String(count),
              lengthCount: count,
            })}
      </Text>
      <HelpButton title={t('Your addons')} body={paragraphs(ABOUT_THE_LIST)} />
      <View style={styles.fill} />
      <Pressable
        role="button"
        aria-label={accessibleLabel(label, t('Update all addons'))}
        disabled={isUpdating}
        hitSlop={10}
        onPress={onUpdateAll}
        style={({ pressed }) => (pressed || isUpdating) && styles.dimmed}
      >
        <Text style={styles.updateAll}>{label}</Text>
      </Pressable>
    </View>
  );
}

interface NoAddonsProps {
  /** Undefined if there is nothing to restore. */
  onRestore: (() => void) | undefined;
}

function NoAddons({ onRestore }: NoAddonsProps) {
  const styles = useThemedStyles(themedStyles);
  return (
    <EmptyList
      icon={Package}
      title={t('Add your first addon')}
      text={t('Paste an addon link above to bring in catalogs, details and sources.')}
      style={styles.empty}
    >
      {onRestore && (
        <Pressable
          role="button"
          hitSlop={10}
          onPress={onRestore}
          style={({ pressed }) => [styles.restore, pressed && styles.dimmed]}
        >
          <Text style={styles.restoreText}>{t('Restore defaults')}</Text>
        </Pressable>
      )}
    </EmptyList>
  );
}

const themedStyles = themed((colors) => ({
  screen: { flex: 1, backgroundColor: colors.darkBackground },
  fill: { flex: 1 },
  column: { width: '100%', maxWidth: 820, alignSelf: 'center', paddingHorizontal: spacing.lg },
  // The menu's button is higher than the back button, which has the same position on other screens.
  header: { flexDirection: 'row', alignItems: 'center', gap: spacing.md, paddingTop: 14, paddingBottom: spacing.sm },
  heading: { flex: 1, flexDirection: 'row', alignItems: 'center' },
  title: { color: colors.text, fontSize: 20, fontWeight: '800' },
  body: { gap: spacing.sm, paddingTop: spacing.sm },
  failure: { marginTop: 4, marginHorizontal: 4, color: colors.error, fontSize: 13, lineHeight: 18 },
  loading: { flexDirection: 'row', alignItems: 'center', gap: 8, minHeight: 20, marginHorizontal: 4 },
  loadingText: { color: colors.textSecondary, fontSize: 13 },
  notice: {
    flexDirection: 'row',
    gap: 10,
    marginBottom: 12,
    padding: 14,
    borderRadius: radius.lg,
    backgroundColor: colors.primaryMuted,
  },
  noticeText: { flex: 1, color: colors.textSecondary, fontSize: 13, lineHeight: 19 },
  listHeader: { flexDirection: 'row', alignItems: 'center', marginBottom: 4, marginHorizontal: 4 },
  count: { color: colors.textSecondary, fontSize: 14, fontWeight: '700' },
  updateAll: { color: colors.primary, fontSize: 14, fontWeight: '700', fontVariant: ['tabular-nums'] },
  dimmed: { opacity: 0.5 },
  empty: { paddingVertical: 48, paddingHorizontal: spacing.xl },
  restore: { marginTop: spacing.xl },
  restoreText: { color: colors.primary, fontSize: 14, fontWeight: '700', textDecorationLine: 'underline' },
}));
