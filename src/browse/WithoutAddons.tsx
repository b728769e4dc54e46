import type { ComponentProps, ReactNode } from 'react';
import { useAddons } from '#/addons/AddonProvider';
import { orNotRunning } from '#/core/requests/notRunning';
import { t } from '#/i18n/messages';
import { NimboButton } from '#/ui/controls/NimboButton';
import { ScreenNotice } from '#/ui/controls/ScreenNotice';
import { WifiOff } from '#/ui/icons/icons';
import { useRootNavigation } from '#/ui/navigation/routes';

/** There is no add-on, but a new device's list from the account is still on its way. */
export const useIsListComing = (): boolean => useAddons(({ addons, isLoading }) => addons.length === 0 && isLoading);

/** Leads to where what is missing comes from. */
export function AddonsButton({ style }: Pick<ComponentProps<typeof NimboButton>, 'style'>) {
  const navigation = useRootNavigation();
  const hasAddons = useAddons(({ addons }) => addons.length > 0);
  return (
    <NimboButton
      label={hasAddons ? t('Manage addons') : t('Add addon')}
      onPress={() => navigation.navigate('Addons', hasAddons ? undefined : { focusAdd: true })}
      style={style}
    />
  );
}

interface WithoutAddonsProps {
  /** While the account's list is on its way. */
  placeholder: ReactNode;
  /** For whoever has no add-on that could help. */
  children: ReactNode;
}

/** Says why there is nothing to ask. */
export function WithoutAddons({ placeholder, children }: WithoutAddonsProps) {
  const isListComing = useIsListComing();
  const isListMissing = useAddons(({ addons, pullFailed }) => addons.length === 0 && pullFailed);
  const pullAddons = useAddons((state) => state.pullAddons);
  if (isListComing) return placeholder;
  if (!isListMissing) return children;
  return (
    <ScreenNotice
      plain
      icon={WifiOff}
      title={t("Couldn't reach your addons")}
      text={orNotRunning(t('Check your connection and try again.'))}
    >
      <NimboButton label={t('Try again')} onPress={() => void pullAddons()} />
    </ScreenNotice>
  );
}
