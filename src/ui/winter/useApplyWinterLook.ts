import { useEffect } from 'react';
import { useAuth } from '#/core/session/AuthProvider';
import { serverProfileId } from '#/core/session/guestProfile';
import { useSettings } from '#/core/settings/SettingsProvider';
import { cleanSeasonal } from '#/core/settings/values/seasonalSetting';
import { pickerWinter, winterDecision } from './winterLogic';
import { setWinterRender, useWinter, winterToday } from './winterSeason';

/**
 * Switches the winter look on and off for the active profile, and stores in its settings that the season has started.
 */
export function useApplyWinterLook(profileId: string | null): void {
  const { season } = useWinter();
  const isSignedIn = useAuth((state) => state.user !== null && !state.isGuest);
  const { settings, hydrated, updateHere } = useSettings();
  const mayTakePart = isSignedIn && serverProfileId(profileId) !== null;

  // Read on every render, since the day may have changed.
  const today = winterToday();
  const stored = cleanSeasonal(settings.seasonal);
  const decision = winterDecision(season, today, stored, mayTakePart && hydrated);
  const render = decision.render || (mayTakePart && pickerWinter(season, today, stored));

  useEffect(() => {
    setWinterRender(render, decision.toast);
    // Not sent: the user may have switched the look off on another device, while this one was asleep.
    if (decision.write) updateHere({ seasonal: decision.write });
  });
}
