import type { Unsubscribe } from '../subscription';

const NAMES = ['play', 'pause', 'stop', 'seekbackward', 'seekforward', 'seekto'] as const;

/** A press of a media key on a keyboard, a headset or the device's lock screen. */
interface MediaKey {
  name: (typeof NAMES)[number];
  /** The position to seek to, in seconds. 0 for keys other than "seekto". */
  time: number;
}

type Listener = (key: MediaKey) => void;

const listeners = new Set<{ listener: Listener }>();

/** null removes the handlers. The browser itself then pauses and resumes whatever is playing. */
function setHandlers(handler: MediaSessionActionHandler | null): void {
  for (const name of NAMES) navigator.mediaSession?.setActionHandler(name, handler);
}

/** Only the newest listener gets the keys. */
export function onMediaKey(listener: Listener): Unsubscribe {
  const own = { listener };
  listeners.add(own);
  setHandlers(({ action, seekTime = 0 }) => {
    const name = NAMES.find((one) => one === action);
    if (name) [...listeners].at(-1)?.listener({ name, time: seekTime });
  });
  return () => {
    listeners.delete(own);
    if (listeners.size === 0) setHandlers(null);
  };
}
