import * as v from 'valibot';
import { DEFAULT_PARTY_SETTINGS, REACTION_EMOTES } from '../../src/party/partyDefaults';

/** Texts that are too long are truncated. IDs that are too long are rejected. */
const words = (longest: number) =>
  v.pipe(
    v.string(),
    v.transform((text) => text.trim().slice(0, longest)),
  );
const Id = v.pipe(v.string(), v.nonEmpty(), v.maxLength(300));
const Title = v.nullish(words(200), '');
const Kind = v.pipe(v.string(), v.maxLength(30));
/** A season or episode number. Add-ons may send any, such as 2.5 for a special between two episodes. */
const EpisodeNumber = v.pipe(v.number(), v.finite());
const Seconds = v.pipe(v.number(), v.minValue(0), v.maxValue(7 * 24 * 3600));
/** Other users' devices load this image, so it must be a web address. */
const Poster = v.fallback(v.optional(v.pipe(v.string(), v.maxLength(2000), v.regex(/^https?:\/\//i))), undefined);
const Code = v.pipe(words(20), v.toUpperCase());
const Source = v.object({
  matchToken: v.exactOptional(v.pipe(v.string(), v.maxLength(128))),
  tags: v.exactOptional(words(80)),
  durationSec: v.exactOptional(Seconds),
});
const At = v.object({ position: Seconds });
const Nothing = v.unknown();

/** The user has agreed to leave the party on another device. */
const TakesSeat = v.optional(v.boolean(), false);

export const NewRoom = v.object({
  takesSeat: TakesSeat,
  mediaImdbId: Id,
  mediaType: Kind,
  mediaTitle: Title,
  mediaSeason: v.nullish(EpisodeNumber, null),
  mediaEpisode: v.nullish(EpisodeNumber, null),
  mediaPoster: Poster,
  mediaVideoId: v.nullish(Id, null),
  hostDurationSec: v.optional(Seconds),
  hostTags: v.optional(words(80)),
  settings: v.optional(
    v.object({
      pauseMode: v.optional(v.picklist(['everyone', 'host']), DEFAULT_PARTY_SETTINGS.pauseMode),
      friendsOnly: v.optional(v.boolean(), DEFAULT_PARTY_SETTINGS.friendsOnly),
      approveJoins: v.optional(v.boolean(), DEFAULT_PARTY_SETTINGS.approveJoins),
      autoplayNext: v.optional(v.boolean(), DEFAULT_PARTY_SETTINGS.autoplayNext),
    }),
    {},
  ),
});
export type NewRoom = v.InferOutput<typeof NewRoom>;

/** Schemas of the events that devices may send. Other events and fields are ignored. */
export const MESSAGE_SCHEMAS = {
  keepalive: Nothing,
  'time:sync': Nothing,
  'room:join': v.object({ code: Code, takesSeat: TakesSeat }),
  'room:leave': v.nullish(v.object({ code: v.optional(Code) })),
  'room:chat': v.object({ text: v.pipe(words(500), v.nonEmpty()) }),
  'room:reaction': v.object({ emote: v.picklist(REACTION_EMOTES) }),
  'room:ready': v.object({ ready: v.boolean() }),
  'room:sync': v.object({ position: Seconds, paused: v.boolean(), hostTs: v.pipe(v.number(), v.finite()) }),
  'room:play': At,
  'room:pause': At,
  'room:seek': At,
  'room:start_at': At,
  'room:force_start': Nothing,
  'room:playback_ready': v.nullish(
    v.object({ imdbId: Id, season: v.nullish(EpisodeNumber, null), episode: v.nullish(EpisodeNumber, null) }),
  ),
  'room:present': v.object({ present: v.boolean() }),
  'room:stall': v.object({ stalled: v.boolean(), position: v.optional(Seconds) }),
  'room:media_change': v.object({
    imdbId: Id,
    type: Kind,
    title: Title,
    season: v.nullish(EpisodeNumber, null),
    episode: v.nullish(EpisodeNumber, null),
    poster: Poster,
    videoId: v.nullish(Id, null),
    position: Seconds,
    source: v.optional(Source),
  }),
  'room:source_update': v.object({ source: Source }),
  'room:join_decision': v.object({ userId: Id, approve: v.boolean() }),
  'room:kick': v.object({ userId: Id }),
  'watchparty:invite': v.object({ targetUserId: Id, roomCode: Code }),
  'activity:update': v.object({
    imdbId: Id,
    mediaType: Kind,
    title: Title,
    season: v.optional(EpisodeNumber),
    episode: v.optional(EpisodeNumber),
    episodeTitle: v.optional(words(200)),
    poster: Poster,
    profileId: v.optional(Id),
    profileName: v.optional(words(60)),
    watchParty: v.exactOptional(v.boolean()),
  }),
  'activity:clear': Nothing,
};

export type Message<Event extends keyof typeof MESSAGE_SCHEMAS> = v.InferOutput<(typeof MESSAGE_SCHEMAS)[Event]>;
