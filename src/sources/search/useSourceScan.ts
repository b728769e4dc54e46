import { useEffect, useState } from 'react';
import { useAddonsStore } from '#/addons/AddonProvider';
import { fetchNetworkState } from '#/core/network';
import { useSettingsStore } from '#/core/settings/SettingsProvider';
import { isCompanionOnline } from '#/platform/launch';
import { p2pService } from '../p2p/p2pService';
import { createSourceScan, type SourceScan } from './sourceScan';

/** The device counts as offline if the companion process is unreachable, since all sources are loaded through it. */
async function readNetwork() {
  const network = await fetchNetworkState();
  return { ...network, isConnected: network.isConnected && isCompanionOnline() };
}

/** A source scan of the profile's add-ons, until the caller unmounts. Sends no requests before `start`. */
export function useSourceScan(): SourceScan {
  const addons = useAddonsStore();
  const settings = useSettingsStore();
  const [scan] = useState(() =>
    createSourceScan({ addons, settings, readNetwork, p2pAvailable: p2pService.p2pAvailable }),
  );
  useEffect(() => scan.connect(), [scan]);
  return scan;
}
