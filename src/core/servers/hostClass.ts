/** A `localName`, such as "nas" or "nas.lan", is resolved by the local network, though not for every device. */
export type HostClass = 'private' | 'localName' | 'vpn' | 'public';

function ipv4Class([a = 0, b = 0]: number[]): HostClass {
  const isPrivate =
    a === 10 || a === 127 || (a === 172 && b >= 16 && b <= 31) || (a === 192 && b === 168) || (a === 169 && b === 254);
  if (isPrivate) return 'private';
  return a === 100 && b >= 64 && b <= 127 ? 'vpn' : 'public';
}

/** A name without a dot, or with an ending that routers give to devices at home. */
const LOCAL_NAME = /^[^.:]+(\.(lan|home|home\.arpa|internal|localdomain|fritz\.box))?$/;

/** The kind of network that a host is in. Plain HTTP is acceptable on all but public hosts. */
export function hostClass(written: string): HostClass {
  const host = written.toLowerCase().replace(/^\[|\]$/g, '');
  if (host === 'localhost' || host === '::1' || host.endsWith('.local')) return 'private';
  if (LOCAL_NAME.test(host)) return 'localName';
  const groups = /^\d{1,3}(\.\d{1,3}){3}$/.test(host) ? host.split('.').map(Number) : null;
  if (groups?.every((group) => group <= 255)) return ipv4Class(groups);
  if (!host.includes(':')) return 'public';
  const first = Number.parseInt(host.split(':')[0] || '0', 16);
  if (first >= 0xfe80 && first <= 0xfebf) return 'private';
  return first >> 8 === 0xfd ? 'vpn' : 'public';
}
