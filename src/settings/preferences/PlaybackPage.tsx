import { useSettings } from '#/core/settings/SettingsProvider';
import type { BadgeRuleset } from '#/core/settings/values/badgeRules';
import { MAX_FILE_SIZE_OPTIONS_GB, normalizeMaxFileSizeGb } from '#/core/settings/values/maxFileSize';
import { t } from '#/i18n/messages';
import { StreamBadgesCard } from '#/sources/badges/StreamBadgesCard';
import { StreamingSettings } from '#/sources/p2p/StreamingSettings';
import { maxFileSizeLabel } from '#/sources/ranking/streamOrdering';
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
  if (!ruleset) return t('~1x3ah2c');
  // A record from another device is not checked on its way in.
  const count = ruleset.enabled === false ? 0 : ruleset.rules?.length;
  return count ? t('~1tv3dg2', { badgeRuleCount: String(count) }) : t('~fxhfhn');
}

export function PlaybackPage() {
  const { settings, updateSettings } = useSettings();
  return (
    <>
      <SettingsGroup title={t('~1tdmdek')}>
        <SettingToggle name="autoPlay" icon={Play} label={t('~si4kkh')} sublabel={t('~u6f924')} info={t('~qupmpe')} />
        <SettingToggle
          name="autoSwitchSource"
          sublabelLines={2}
          icon={RefreshCw}
          label={t('~1mi19bo')}
          sublabel={t('~16zjo9e')}
          info={t('~1kwfr8w')}
        />
        <SettingToggle name="autoPlayNext" icon={SkipForward} label={t('~1oshjbp')} />
        <SettingToggle name="skipIntro" icon={FastForward} label={t('~fv6tyt')} sublabel={t('~1g66sjn')} last />
      </SettingsGroup>
      <SettingsGroup title={t('~7gxw34')}>
        <ChoiceRow
          icon={SlidersHorizontal}
          label={t('~1kb2kdm')}
          sublabel={t('~unutt0')}
          sublabelLines={2}
          choices={{
            title: t('~1kb2kdm'),
            subtitle: t('~1fyl3y5'),
            options: [
              { id: 'quality', label: t('~12n4c85'), description: t('~ez3vio'), icon: SlidersHorizontal },
              { id: 'addon', label: t('~1n9xjtd'), description: t('~42hnak'), icon: Package },
            ],
          }}
          selectedId={settings.streamSorting}
          unknownLabel={t('~12n4c85')}
          onChoose={(streamSorting) => updateSettings({ streamSorting })}
        />
        <ChoiceRow
          icon={HardDrive}
          label={t('~mhw39g')}
          sublabel={t('~1b2x1lx')}
          sublabelLines={2}
          choices={{
            title: t('~mhw39g'),
            subtitle: t('~wwkd'),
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
          label={t('~1v4rky9')}
          sublabel={t('~1g1g4lo')}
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
