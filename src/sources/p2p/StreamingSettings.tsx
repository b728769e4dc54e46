import { useEffect, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { useStoreInSight } from '#/core/useStoreInSight';
import { t } from '#/i18n/messages';
import { NimboButton } from '#/ui/controls/NimboButton';
import { KinzoActionSheet } from '#/ui/dialogs/KinzoActionSheet';
import { FormField } from '#/ui/form/FormField';
import { FormNotice } from '#/ui/form/FormNotice';
import { Cpu, HardDrive, Monitor, Plus, RefreshCw, Share2, Trash2, Wifi } from '#/ui/icons/icons';
import { Row, ToggleRow } from '#/ui/settingRows/Row';
import { SettingsGroup } from '#/ui/settingRows/SettingsGroup';
import type { SourceNotice } from '../sourceNotices';
import { useShowNotice } from '../useShowNotice';
import { askP2pConsent } from './p2pPick';
import { effectiveChoices, type P2pState, p2pService, type StreamingServerStatus } from './p2pService';
import {
  cacheLabel,
  formatBytes,
  P2P_CLEAR_CACHE_BUSY,
  P2P_SETTING_SUBTITLE,
  P2P_SETTING_TITLE,
  profileLabel,
} from './p2pTexts';

/** The settings' group for torrents: the user's streaming servers, and the device's own engine where it has one. */
export function StreamingSettings() {
  const state = useStoreInSight(p2pService.store, (whole) => whole);
  const { servers, serverStatus, engineAvailable, settings } = state;
  const showNotice = useShowNotice();
  const [isAdding, setAdding] = useState(false);
  useEffect(() => {
    void p2pService.loadOptions();
    for (const server of p2pService.store.getState().servers) void p2pService.checkServer(server);
  }, []);

  const switchP2p = async (isOn: boolean) => {
    if (!isOn || (await askP2pConsent(showNotice))) p2pService.saveP2pSettings({ enabled: isOn });
  };
  return (
    <SettingsGroup title={t('~u9c0pu')} description={t('~8l671v')}>
      {servers.map((server) => (
        <ServerRow key={server} server={server} status={serverStatus[server]} />
      ))}
      <Row icon={Plus} label={t('~gj54vu')} last={isAdding || !engineAvailable} onPress={() => setAdding(!isAdding)} />
      {isAdding && <AddServerForm onAdded={() => setAdding(false)} />}
      {engineAvailable && (
        <ToggleRow
          icon={Share2}
          label={P2P_SETTING_TITLE}
          sublabel={P2P_SETTING_SUBTITLE}
          value={settings.enabled}
          onToggle={switchP2p}
          last={!settings.enabled}
        />
      )}
      {engineAvailable && settings.enabled && <EngineRows state={state} />}
    </SettingsGroup>
  );
}

function ServerRow({ server, status }: { server: string; status: StreamingServerStatus | undefined }) {
  const [hasSheet, setHasSheet] = useState(false);
  const name = server.replace(/^https?:\/\//, '');
  const statusText = status === 'online' ? t('~ghqdxx') : status === 'offline' ? t('~r83dsx') : t('~un3ukn');
  return (
    <>
      <Row
        icon={Monitor}
        label={name}
        sublabel={t('~1pskelx')}
        valueText={statusText}
        onPress={() => setHasSheet(true)}
      />
      <KinzoActionSheet
        visible={hasSheet}
        onClose={() => setHasSheet(false)}
        title={name}
        actions={[
          { label: t('~9ofd2'), icon: RefreshCw, onPress: () => p2pService.checkServer(server) },
          { label: t('~wl4yyy'), icon: Trash2, destructive: true, onPress: () => p2pService.removeServer(server) },
        ]}
      />
    </>
  );
}

function AddServerForm({ onAdded }: { onAdded: () => void }) {
  const [address, setAddress] = useState('');
  const [isRefused, setRefused] = useState(false);
  const add = () => {
    const server = p2pService.addServer(address);
    if (!server) return setRefused(true);
    void p2pService.checkServer(server);
    onAdded();
  };
  return (
    <View style={styles.form}>
      <FormField
        label={t('~1932chk')}
        aria-label={t('~1biorab')}
        testID="streaming-server-address"
        autoFocus
        autoCapitalize="none"
        autoCorrect={false}
        inputMode="url"
        invalid={isRefused}
        value={address}
        onChangeText={setAddress}
        onSubmitEditing={add}
        style={styles.address}
      />
      <NimboButton label={t('~m6ugst')} testID="streaming-server-add" onPress={add} />
      <FormNotice text={isRefused ? t('~1ixju3w') : undefined} />
    </View>
  );
}

function clearingNotice(freed: number | 'busy' | 'failed'): SourceNotice {
  if (freed === 'busy') return { title: t('~oqwser'), message: P2P_CLEAR_CACHE_BUSY };
  if (freed === 'failed') return { title: t('~oqwser'), message: t('~s7gd05'), mark: 'alert' };
  return {
    title: t('~1j83ifs'),
    message: freed > 0 ? t('~i2g4fe', { formatBytes: formatBytes(freed) }) : t('~1nvxogj'),
  };
}

function EngineRows({ state }: { state: P2pState }) {
  const { settings, options } = state;
  const showNotice = useShowNotice();
  const [sheet, setSheet] = useState<'profile' | 'cache' | null>(null);
  const [usage, setUsage] = useState<number>();
  useEffect(() => void p2pService.p2pCacheUsage().then(setUsage), []);

  const choices = effectiveChoices(state);
  const profile = profileLabel(choices.profile);
  const cache = cacheLabel(choices.cache);
  const save = p2pService.saveP2pSettings;
  const clear = async () => {
    showNotice(clearingNotice(await p2pService.clearP2pCache()));
    setUsage(await p2pService.p2pCacheUsage());
  };
  return (
    <>
      <Row icon={Cpu} label={t('~1559awt')} valueText={profile} onPress={() => setSheet('profile')} />
      <Row
        icon={HardDrive}
        label={t('~7fvl3g')}
        sublabel={t('~14p0fxp')}
        valueText={cache}
        onPress={() => setSheet('cache')}
      />
      <ToggleRow
        icon={Wifi}
        label={t('~cm5orn')}
        sublabel={t('~1174lqz')}
        info={t('~1d9zomz')}
        value={settings.useMobileData}
        onToggle={(useMobileData) => save({ useMobileData })}
      />
      <Row
        icon={Trash2}
        label={t('~1tmrhqr')}
        valueText={usage === undefined ? undefined : formatBytes(usage)}
        onPress={clear}
        last
      />
      <KinzoActionSheet
        visible={sheet === 'profile'}
        onClose={() => setSheet(null)}
        title={t('~x1mbvh', { value: profile })}
        subtitle={t('~rjju1b')}
        actions={(options?.profiles ?? []).map((id) => ({
          label: profileLabel(id),
          onPress: () => save({ profile: id }),
        }))}
      />
      <KinzoActionSheet
        visible={sheet === 'cache'}
        onClose={() => setSheet(null)}
        title={t('~1f7hz2y', { value: cache })}
        subtitle={t('~1m2mmec')}
        actions={(options?.caches ?? []).map((id) => ({ label: cacheLabel(id), onPress: () => save({ cache: id }) }))}
      />
    </>
  );
}

const styles = StyleSheet.create({
  form: { gap: 10, paddingHorizontal: 20, paddingBottom: 14 },
  address: { fontSize: 14 },
});
