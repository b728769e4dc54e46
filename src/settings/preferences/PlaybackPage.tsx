import { STREAM_SORTINGS, type StreamSorting } from '#/core/settings/profileSettings';
import { useSettings } from '#/core/settings/SettingsProvider';
import type { BadgeRuleset } from '#/core/settings/values/badgeRules';
import { MAX_FILE_SIZE_OPTIONS_GB, normalizeMaxFileSizeGb } from '#/core/settings/values/maxFileSize';
import { t } from '#/i18n/messages';
import { StreamBadgesCard } from '#/sources/badges/StreamBadgesCard';
import { StreamingSettings } from '#/sources/p2p/StreamingSettings';
import { maxFileSizeLabel } from '#/sources/ranking/streamOrdering';
import type { SheetOption } from '#/ui/dialogs/KinzoOptionSheet';
import {
  FastForward,
  HardDrive,
  Package,
  Play,
  RefreshCw,
  SkipForward,
  SlidersHorizontal,
  Tag,
} from '#/ui/icons/icons';
import { SettingsGroup } from '#/ui/settingRows/SettingsGroup';
import { ChoiceRow, ModalRow, SettingToggle } from '../settingControls';

function badgesValue(ruleset: BadgeRuleset | null): string {
  if (!ruleset) return t('None');
  // `rules` may be missing, since a ruleset from another device isn't validated.
  const count = ruleset.enabled === false ? 0 : ruleset.rules?.length;
  return count ? t('{badgeRuleCount} active', { badgeRuleCount: String(count) }) : t('Off');
}

export function PlaybackPage() {
  const { settings, updateSettings } = useSettings();
  const sortings: Record<StreamSorting, Omit<SheetOption, 'id'>> = {
    quality: {
      label: t('Best quality first'),
      description: t('Ranked with the best on top.'),
      icon: SlidersHorizontal,
    },
    addon: {
      label: t('Addon order'),
      description: t('Shown exactly as your addons provide them.'),
      icon: Package,
    },
  };
  return (
    <>
      <SettingsGroup title={t('Autoplay')}>
        <SettingToggle
          name="autoPlay"
          icon={Play}
          label={t('Auto play')}
          sublabel={t('Play the best source by itself.')}
          info={t('Play the best source by itself as soon as no other addon can beat it. Off: you pick from the list.')}
        />
        <SettingToggle
          name="autoSwitchSource"
          sublabelLines={2}
          icon={RefreshCw}
          label={t('Try another source automatically')}
          sublabel={t('When the source it picked does not play.')}
          info={t(
            'When a source the app picked does not play, the next one is tried. A source you pick yourself is never switched; you get the choice.',
          )}
        />
        <SettingToggle name="autoPlayNext" icon={SkipForward} label={t('Auto play next episode')} />
        <SettingToggle
          name="skipIntro"
          icon={FastForward}
          label={t('Auto skip intro')}
          sublabel={t('Skips intros when their timing is known.')}
          last
        />
      </SettingsGroup>
      <SettingsGroup title={t('Sources')}>
        <ChoiceRow
          icon={SlidersHorizontal}
          label={t('Source ordering')}
          sublabel={t('The order sources are listed in.')}
          sublabelLines={2}
          choices={{
            title: t('Source ordering'),
            subtitle: t(
              'How sources are ordered. Best quality first ranks them; Addon order shows them exactly as your addons send them.',
            ),
            options: STREAM_SORTINGS.map((id) => ({ id, ...sortings[id] })),
          }}
          selectedId={settings.streamSorting}
          unknownLabel={t('Best quality first')}
          onChoose={(streamSorting) => updateSettings({ streamSorting })}
        />
        <ChoiceRow
          icon={HardDrive}
          label={t('Max file size')}
          sublabel={t('Larger sources are tried last on this device.')}
          sublabelLines={2}
          choices={{
            title: t('Max file size'),
            subtitle: t(
              'Applies to this device only. Larger sources stay in the list but sort last, and are only played when nothing smaller is available.',
            ),
            options: MAX_FILE_SIZE_OPTIONS_GB.map((gb) => ({
              id: String(gb),
              label: maxFileSizeLabel(gb),
              icon: HardDrive,
            })),
          }}
          selectedId={String(settings.maxFileSizeGb)}
          onChoose={(id) => updateSettings({ maxFileSizeGb: normalizeMaxFileSizeGb(Number(id)) })}
        />
        <ModalRow
          icon={Tag}
          label={t('Custom badges')}
          sublabel={t('Add custom labels to sources.')}
          valueText={badgesValue(settings.badgeRuleset)}
          last
        >
          <StreamBadgesCard />
        </ModalRow>
      </SettingsGroup>
      <StreamingSettings />
    </>
  );
}
