import { useState } from 'react';
import { Image, Pressable, Text, View } from 'react-native';
import { useLoaded } from '#/core/useLoaded';
import { t } from '#/i18n/messages';
import { getAppIcon, setAppIcon } from '#/ui/brand/appIconBridge';
import { type AppIconId, appIconChoices, appIconName, suggestedAppIcon, WINTER_APP_ICON } from '#/ui/brand/appIcons';
import { brandImage } from '#/ui/brand/brandImages';
import { useDialog } from '#/ui/dialogs/DialogProvider';
import { ChevronRight, Smartphone } from '#/ui/icons/icons';
import { FitLabel } from '#/ui/text/FitLabel';
import { radius } from '#/ui/theme/layoutTokens';
import { THEME_CATALOG } from '#/ui/theme/palettes';
import { displayThemeId } from '#/ui/theme/themeCache';
import { themed, useTheme, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { useWinter } from '#/ui/winter/winterSeason';
import { ModalRow } from '../settingControls';
import { PickerCard, PickerFailure, PickerGrid, PickerMark } from './PickerGrid';

const accentOf = (id: AppIconId) => (id === WINTER_APP_ICON ? '#ef5350' : THEME_CATALOG[id].primary);

export function AppIconSection() {
  const styles = useThemedStyles(themedStyles);
  const { theme, colors } = useTheme();
  const { active } = useWinter();
  const { showDialog } = useDialog();
  const atStart = useLoaded('icon', getAppIcon) ?? null;
  const [change, setChange] = useState<{ icon: AppIconId | null; hasFailed: boolean }>();
  const [applyingId, setApplyingId] = useState<AppIconId | null>(null);
  const current = change ? change.icon : atStart;
  const suggested = suggestedAppIcon(displayThemeId(theme));
  const isApplying = applyingId !== null;

  async function apply(id: AppIconId): Promise<void> {
    setApplyingId(id);
    const icon = await setAppIcon(id).catch(() => null);
    setChange({ icon: icon ?? (await getAppIcon()), hasFailed: !icon });
    setApplyingId(null);
  }

  function choose(id: AppIconId): void {
    if (id === current) return;
    showDialog({
      title: t('Use the {appIconName} icon?', { appIconName: appIconName(id) }),
      message: t('Your home screen shortcut may need to be added again after changing the icon.'),
      icon: Smartphone,
      actions: [{ label: t('Cancel') }, { label: t('Change icon'), onPress: () => void apply(id) }],
    });
  }

  return (
    <ModalRow icon={Smartphone} label={t('App icon')} valueText={current ? appIconName(current) : undefined} last>
      <View style={styles.picker}>
        {suggested !== current && (
          <Pressable role="button" disabled={isApplying} onPress={() => choose(suggested)} style={styles.shortcut}>
            <Image aria-hidden source={brandImage('icon', suggested)} style={styles.smallIcon} />
            <View style={styles.words}>
              <Text style={styles.title}>{t('Match my theme')}</Text>
              <Text style={styles.note}>{appIconName(suggested)}</Text>
            </View>
            <ChevronRight size={16} color={colors.textSecondary} />
          </Pressable>
        )}
        <PickerGrid>
          {appIconChoices(active, current).map((id) => {
            const name = appIconName(id);
            const state = { accent: accentOf(id), selected: id === current, busy: id === applyingId };
            return (
              <PickerCard
                key={id}
                {...state}
                columns={4}
                label={id === suggested ? t('{name} icon. Matches your theme.', { name }) : t('{name} icon.', { name })}
                disabled={isApplying}
                onPress={() => choose(id)}
                style={styles.card}
              >
                <Image aria-hidden source={brandImage('icon', id)} style={styles.icon} />
                <FitLabel maxLines={1} style={styles.name}>
                  {name}
                </FitLabel>
                <PickerMark {...state} />
              </PickerCard>
            );
          })}
        </PickerGrid>
        <Text
          style={styles.note}
        >{`${t('Your home screen shortcut may need to be added again after changing the icon.')} ${t('The new icon appears once you leave the app.')}`}</Text>
        {change?.hasFailed && !isApplying && (
          <PickerFailure text={t('The icon could not be changed. Please try again.')} />
        )}
      </View>
    </ModalRow>
  );
}

const themedStyles = themed((colors) => ({
  picker: { gap: 12 },
  shortcut: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: 12,
    padding: 12,
    borderWidth: 1,
    borderColor: colors.primary,
    borderRadius: radius.lg,
    backgroundColor: colors.surfaceBackground,
  },
  smallIcon: { width: 40, height: 40, borderRadius: 10 },
  words: { flex: 1, gap: 2 },
  title: { color: colors.text, fontSize: 15, fontWeight: '600' },
  note: { color: colors.textSecondary, fontSize: 12, lineHeight: 17 },
  card: { alignItems: 'center', backgroundColor: colors.surfaceBackground },
  icon: { width: 52, height: 52, borderRadius: 13 },
  name: { color: colors.text, fontSize: 12, fontWeight: '600', textAlign: 'center' },
}));
