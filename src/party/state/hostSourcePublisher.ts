import { buildHostPartySource, type HostSourceInfo, type PartySource } from '#/sources/partySource';

/** Before the first source all is news, also a source without facts: it tells the room that the host has chosen. */
const sameSourceFacts = (a: PartySource | null, b: PartySource | null): boolean =>
  a !== null && b !== null && (['matchToken', 'tags', 'durationSec'] as const).every((name) => a[name] === b[name]);

/** A file's tags are known when it is chosen, and its length once it plays: neither may erase the other. */
function mergeHostSource(previous: PartySource | null, next: PartySource): PartySource {
  if (!next.matchToken || next.matchToken !== previous?.matchToken) return next;
  return { ...next, tags: next.tags ?? previous.tags, durationSec: next.durationSec ?? previous.durationSec };
}

/** Keeps what the host has told the room of its source, and sends only what is news. */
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
      if (!sameSourceFacts(before, next)) send(next);
      return next;
    },

    /** Sends nothing: the change of title carries the facts. */
    recordMediaChange: record,

    /** Null when nothing has changed. */
    duration(seconds: number, fallback: PartySource | null = null): PartySource | null {
      const durationSec = Math.round(seconds);
      const base = published ?? fallback;
      if (!(durationSec > 0) || base?.durationSec === durationSec) return null;
      const matchToken = base?.matchToken ?? null;
      published = { matchToken, tags: base?.tags ?? null, durationSec, matchable: Boolean(matchToken) };
      send(published);
      return published;
    },

    /** The backend may have missed the facts while the host was away. */
    rejoined(ofRoom: PartySource | null): PartySource | null {
      if (published && !sameSourceFacts(published, ofRoom)) send(published);
      return published ?? ofRoom;
    },
  };
}
