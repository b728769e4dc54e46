import { useEffect, useState } from 'react';
import { useAddonsStore } from '#/addons/AddonProvider';
import { fetchNetworkState } from '#/core/network';
import { useSettingsStore } from '#/core/settings/SettingsProvider';
import { isCompanionOnline } from '#/platform/launch';
import { p2pService } from '../p2p/p2pService';
import { createSourceScan, type SourceScan } from './sourceScan';

/** No source can be reached without the companion either. */
async function readNetwork() {
  const network = await fetchNetworkState();
  return { ...network, isConnected: network.isConnected && isCompanionOnline() };
}

/** A scan of the profile's add-ons that lives as long as its caller. It asks nothing until it is started. */
export function useSourceScan(): SourceScan {
  const addons = useAddonsStore();
  const settings = useSettingsStore();
  const [scan] = useState(() =>
    createSourceScan({ addons, settings, readNetwork, p2pAvailable: p2pService.p2pAvailable }),
  );
  useEffect(() => scan.connect(), [scan]);
  return scan;
}
