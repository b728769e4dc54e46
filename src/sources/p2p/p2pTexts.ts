import { type Message, message, t } from '#/i18n/messages';

const MIB = 1024 ** 2;
const GIB = 1024 ** 3;

const PROFILE_LABELS = new Map(
  Object.entries({ balanced: message('Balanced'), fast: message('Fast'), maximum: message('Maximum') }),
);
const CACHE_LABELS = new Map(
  Object.entries({
    off: message('Off'),
    gb1: message('1 GB'),
    gb2: message('2 GB'),
    gb5: message('5 GB'),
    gb10: message('10 GB'),
  }),
);

function labelIn(labels: ReadonlyMap<string, Message>, id: string): string {
  const label = labels.get(id);
  return label ? t(label) : id;
}

export const profileLabel = (id: string): string => labelIn(PROFILE_LABELS, id);
export const cacheLabel = (id: string): string => labelIn(CACHE_LABELS, id);

export function connectingLine(peers: number, bytesPerSecond: number): string {
  if (!(peers > 0)) return t('Connecting…');
  const speed =
    bytesPerSecond >= MIB
      ? `${(bytesPerSecond / MIB).toFixed(1)} MB/s`
      : bytesPerSecond >= 1024 && `${Math.round(bytesPerSecond / 1024)} KB/s`;
  return [
    t('Connecting'),
    t('{count} {countCount, plural, one {peer} other {peers}}', { count: String(peers), countCount: peers }),
    speed,
  ]
    .filter(Boolean)
    .join(' · ');
}

export function formatBytes(bytes: number): string {
  if (bytes >= GIB) return `${(bytes / GIB).toFixed(1)} GB`;
  if (bytes >= MIB) return `${Math.round(bytes / MIB)} MB`;
  return bytes > 0 ? '< 1 MB' : '0 MB';
}
