export const P2P_CHIP_LABEL = 'P2P';
export const P2P_SETTING_TITLE = 'P2P streams';
export const P2P_SETTING_SUBTITLE = 'Allow peer-to-peer sources.';
export const P2P_CONSENT_TITLE = 'P2P streams';
export const P2P_CONSENT_BODY =
  'Your IP address is visible to other peers while you watch. You are responsible for what you play. You can turn this off anytime in Settings.';
export const P2P_CONSENT_ACCEPT = 'Turn on';
export const P2P_CONSENT_CANCEL = 'Cancel';
export const P2P_NO_SHARERS_MESSAGE = 'No peers found for this source.';
export const P2P_MOBILE_DATA_TITLE = 'Mobile data';
export const P2P_MOBILE_DATA_MESSAGE =
  'P2P streams play on Wi-Fi only. Turn on Use mobile data in Settings to play them now.';
export const P2P_CONNECTING = 'Connecting';
export const P2P_FAILED_MESSAGE = 'This source cannot be played here. Try another source.';
export const P2P_CLEAR_CACHE_BUSY = 'The cache can be cleared when nothing is playing.';

const MIB = 1024 ** 2;
const GIB = 1024 ** 3;

const PROFILE_LABELS = new Map(Object.entries({ balanced: 'Balanced', fast: 'Fast', maximum: 'Maximum' }));
const CACHE_LABELS = new Map(Object.entries({ off: 'Off', gb1: '1 GB', gb2: '2 GB', gb5: '5 GB', gb10: '10 GB' }));

export const profileLabel = (id: string): string => PROFILE_LABELS.get(id) ?? id;
export const cacheLabel = (id: string): string => CACHE_LABELS.get(id) ?? id;

export function connectingLine(peers: number, bytesPerSecond: number): string {
  if (!(peers > 0)) return `${P2P_CONNECTING}…`;
  const speed =
    bytesPerSecond >= MIB
      ? `${(bytesPerSecond / MIB).toFixed(1)} MB/s`
      : bytesPerSecond >= 1024 && `${Math.round(bytesPerSecond / 1024)} KB/s`;
  return [P2P_CONNECTING, peers === 1 ? '1 peer' : `${peers} peers`, speed].filter(Boolean).join(' · ');
}

export function formatBytes(bytes: number): string {
  if (bytes >= GIB) return `${(bytes / GIB).toFixed(1)} GB`;
  if (bytes >= MIB) return `${Math.round(bytes / MIB)} MB`;
  return bytes > 0 ? '< 1 MB' : '0 MB';
}
