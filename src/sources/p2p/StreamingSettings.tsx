import { type ComponentRef, useEffect, useRef, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { useStoreWhileVisible } from '#/core/useStoreWhileVisible';
import { t } from '#/i18n/messages';
import { scrollToShow } from '#/platform/views/scrolling';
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
import { serverName } from './p2pSources';
import { cacheLabel, formatBytes, profileLabel } from './p2pTexts';

/** Settings for torrents: the user's streaming servers, and the device's torrent engine if it has one. */
export function StreamingSettings() {
  const state = useStoreWhileVisible(p2pService.store, (whole) => whole);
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
    <SettingsGroup
      title={t('Streaming')}
      description={t('Use a streaming server you run on this device, your computer or your home network.')}
    >
      {servers.map((server) => (
        <ServerRow key={server} server={server} status={serverStatus[server]} />
      ))}
      <Row
        icon={Plus}
        label={t('Add server')}
        last={isAdding || !engineAvailable}
        onPress={() => setAdding(!isAdding)}
      />
      {isAdding && <AddServerForm onAdded={() => setAdding(false)} />}
      {engineAvailable && (
        <ToggleRow
          icon={Share2}
          label={t('P2P streams')}
          sublabel={t('Allow peer-to-peer sources.')}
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
  const name = serverName(server);
  const statusText = status === 'online' ? t('Online') : status === 'offline' ? t('Offline') : t('Not checked');
  return (
    <>
      <Row
        icon={Monitor}
        label={name}
        sublabel={t('Streaming server')}
        valueText={statusText}
        onPress={() => setHasSheet(true)}
      />
      <KinzoActionSheet
        visible={hasSheet}
        onClose={() => setHasSheet(false)}
        title={name}
        actions={[
          { label: t('Check again'), icon: RefreshCw, onPress: () => p2pService.checkServer(server) },
          { label: t('Remove'), icon: Trash2, destructive: true, onPress: () => p2pService.removeServer(server) },
        ]}
      />
    </>
  );
}

function AddServerForm({ onAdded }: { onAdded: () => void }) {
  const [address, setAddress] = useState('');
  const [isRefused, setRefused] = useState(false);
  const form = useRef<ComponentRef<typeof View>>(null);
  useEffect(() => scrollToShow(form.current), []);
  const add = () => {
    const server = p2pService.addServer(address);
    if (!server) return setRefused(true);
    void p2pService.checkServer(server);
    onAdded();
  };
  return (
    <View ref={form} style={styles.form}>
      <FormField
        label={t('Address, for example 192.168.1.10:11470')}
        aria-label={t('Streaming server address')}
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
      <NimboButton label={t('Add')} testID="streaming-server-add" onPress={add} />
      <FormNotice text={isRefused ? t('That address does not work. Example: 192.168.1.10:11470') : undefined} />
    </View>
  );
}

function clearingNotice(freed: number | 'busy' | 'failed'): SourceNotice {
  if (freed === 'busy')
    return { title: t('Clear cache'), message: t('The cache can be cleared when nothing is playing.') };
  if (freed === 'failed')
    return { title: t('Clear cache'), message: t('The cache could not be cleared. Try again.'), mark: 'alert' };
  return {
    title: t('Cache cleared'),
    message:
      freed > 0 ? t('{formatBytes} removed.', { formatBytes: formatBytes(freed) }) : t('The cache was already empty.'),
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
      <Row icon={Cpu} label={t('P2P profile')} valueText={profile} onPress={() => setSheet('profile')} />
      <Row
        icon={HardDrive}
        label={t('Cache')}
        sublabel={t('Cleared after you finish watching.')}
        valueText={cache}
        onPress={() => setSheet('cache')}
      />
      <ToggleRow
        icon={Wifi}
        label={t('Use mobile data')}
        sublabel={t('P2P streams can use a lot of data.')}
        info={t('Off: P2P streams play on Wi-Fi only.')}
        value={settings.useMobileData}
        onToggle={(useMobileData) => save({ useMobileData })}
      />
      <Row
        icon={Trash2}
        label={t('Clear cache')}
        valueText={usage === undefined ? undefined : formatBytes(usage)}
        onPress={clear}
        last
      />
      <KinzoActionSheet
        visible={sheet === 'profile'}
        onClose={() => setSheet(null)}
        title={t('P2P profile: {value}', { value: profile })}
        subtitle={t('Fast uses more connections and may slow other devices on your network.')}
        actions={(options?.profiles ?? []).map((id) => ({
          label: profileLabel(id),
          onPress: () => save({ profile: id }),
        }))}
      />
      <KinzoActionSheet
        visible={sheet === 'cache'}
        onClose={() => setSheet(null)}
        title={t('Cache: {value}', { value: cache })}
        subtitle={t('Space used while you watch. It is cleared after you finish watching.')}
        actions={(options?.caches ?? []).map((id) => ({ label: cacheLabel(id), onPress: () => save({ cache: id }) }))}
      />
    </>
  );
}

const styles = StyleSheet.create({
  form: { gap: 10, paddingHorizontal: 20, paddingBottom: 14 },
  address: { fontSize: 14 },
});
