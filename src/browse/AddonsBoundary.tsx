import type { ComponentProps, ReactNode } from 'react';
import { useAddons } from '#/addons/AddonProvider';
import { orRestartHint } from '#/core/requests/restartHint';
import { t } from '#/i18n/messages';
import { NimboButton } from '#/ui/controls/NimboButton';
import { ScreenNotice } from '#/ui/controls/ScreenNotice';
import { WifiOff } from '#/ui/icons/icons';
import { useRootNavigation } from '#/ui/navigation/routes';

/** Whether a new device is still loading the account's add-ons. */
export const useIsLoadingFirstAddons = (): boolean =>
  useAddons(({ addons, isLoading }) => addons.length === 0 && isLoading);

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

interface AddonsBoundaryProps {
  /** Shown while the account's add-ons load. */
  placeholder: ReactNode;
  /** Shown if the add-ons have loaded. */
  children: ReactNode;
}

/** Explains missing content: the add-ons are loading, failed to load, or don't provide it. */
export function AddonsBoundary({ placeholder, children }: AddonsBoundaryProps) {
  const isLoading = useIsLoadingFirstAddons();
  const hasFailed = useAddons(({ addons, pullFailed }) => addons.length === 0 && pullFailed);
  const pullAddons = useAddons((state) => state.pullAddons);
  if (isLoading) return placeholder;
  if (!hasFailed) return children;
  return (
    <ScreenNotice
      plain
      icon={WifiOff}
      title={t("Couldn't reach your addons")}
      text={orRestartHint(t('Check your connection and try again.'))}
    >
      <NimboButton label={t('Try again')} onPress={() => void pullAddons()} />
    </ScreenNotice>
  );
}
