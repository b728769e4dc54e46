import { buildHostPartySource, type HostSourceInfo, type PartySource } from '#/sources/partySource';

/** False if either is null. So the first source is always sent, which shows the room that the host has chosen one. */
const isSameSourceInfo = (a: PartySource | null, b: PartySource | null): boolean =>
  a !== null && b !== null && (['matchToken', 'tags', 'durationSec'] as const).every((name) => a[name] === b[name]);

/** Keeps known info of the same file: its tags are known when it is chosen, its duration once it plays. */
function mergeHostSource(previous: PartySource | null, next: PartySource): PartySource {
  if (!next.matchToken || next.matchToken !== previous?.matchToken) return next;
  return { ...next, tags: next.tags ?? previous.tags, durationSec: next.durationSec ?? previous.durationSec };
}

/** Remembers the published source of the host and sends only changes. */
export function createHostSourcePublisher(send: (source: PartySource) => void) {
  let published: PartySource | null = null;

  function record(matchKey: string | null, info: HostSourceInfo): PartySource {
    published = mergeHostSource(published, buildHostPartySource(matchKey, info));
    return published;
  }

  return {
    reset(): void {
      published = null;
    },

    pick(matchKey: string | null, info: HostSourceInfo): PartySource {
      const before = published;
      const next = record(matchKey, info);
      if (!isSameSourceInfo(before, next)) send(next);
      return next;
    },

    /** Sends nothing, since the `room:media_change` message contains the source. */
    recordMediaChange: record,

    /** Returns null if nothing has changed. */
    duration(seconds: number, fallback: PartySource | null = null): PartySource | null {
      const durationSec = Math.round(seconds);
      const base = published ?? fallback;
      if (!(durationSec > 0) || base?.durationSec === durationSec) return null;
      const matchToken = base?.matchToken ?? null;
      published = { matchToken, tags: base?.tags ?? null, durationSec, matchable: Boolean(matchToken) };
      send(published);
      return published;
    },

    /** Sends the source again if the backend missed it while the host was offline. */
    rejoined(ofRoom: PartySource | null): PartySource | null {
      if (published && !isSameSourceInfo(published, ofRoom)) send(published);
      return published ?? ofRoom;
    },
  };
}
