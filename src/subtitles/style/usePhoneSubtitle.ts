import { useSettings, useSettingsStore } from '#/core/settings/SettingsProvider';
import {
  appearanceWithStyle,
  phoneSubtitleLayout,
  phoneSubtitleStyle,
  resetPhoneSubtitle,
  withPhoneSubtitleLayout,
} from '#/core/settings/values/phoneSubtitle';
import { landscapePlayerHeightDp } from '#/core/settings/values/playerHeight';
import type { SubtitleLayout, SubtitleStyle } from '#/core/settings/values/subtitleStyle';

/** The profile's subtitle style and layout, with functions to change them. */
export function usePhoneSubtitle() {
  const store = useSettingsStore();
  const appearance = useSettings(({ settings }) => settings.subtitleAppearance);
  const layouts = useSettings(({ settings }) => settings.subtitleLayout);
  return {
    style: phoneSubtitleStyle(appearance),
    layout: phoneSubtitleLayout({ subtitleAppearance: appearance, subtitleLayout: layouts }, landscapePlayerHeightDp()),
    setStyle: (change: Partial<SubtitleStyle>) => {
      const { settings, updateSettings } = store.getState();
      const style = { ...phoneSubtitleStyle(settings.subtitleAppearance), ...change };
      updateSettings({ subtitleAppearance: appearanceWithStyle(settings.subtitleAppearance, style) });
    },
    setLayout: (layout: SubtitleLayout) => {
      const { settings, updateSettings } = store.getState();
      updateSettings({ subtitleLayout: withPhoneSubtitleLayout(settings, layout).subtitleLayout });
    },
    reset: () => {
      const { settings, updateSettings } = store.getState();
      const { subtitleAppearance, subtitleLayout } = resetPhoneSubtitle(settings);
      updateSettings({ subtitleAppearance, subtitleLayout });
    },
  };
}
