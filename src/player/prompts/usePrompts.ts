import { useEffect, useState } from 'react';
import type { AddonVideo } from '#/addons/addonTypes';
import { useStableCallback } from '#/cards/useStableCallback';
import { systemClock } from '#/core/clock';
import { useSettings } from '#/core/settings/SettingsProvider';
import { mayBeClip } from '#/library/history/historyProgressRules';
import { useWatchParty } from '#/party/WatchPartyProvider';
import type { SkipSegments } from '#/playback/segments/skipSegments';
import { startsNextEpisode } from '#/sources/streamsRoute';
import { type EpisodeList, nextEpisode } from '../episodes/episodeList';
import { isPartyGuest, playsWithParty } from '../party/partyRole';
import type { Playback } from '../playback';
import type { CurrentSource } from '../playerSource';
import type { PlayerIdentity } from '../usePlayerIdentity';
import { createPromptsStore } from './promptsStore';

interface PromptInputs {
  playback: Playback;
  catalogRuntime: PlayerIdentity['catalogRuntime'];
  segments: SkipSegments;
  episodes: EpisodeList;
  source: CurrentSource;
  isPanelOpen: boolean;
  onSeek(time: number): void;
  onAdvance(video: AddonVideo): void;
  onEnd(): void;
}

/** Passes the position to the prompts without re-rendering the screen. */
export function usePrompts(inputs: PromptInputs) {
  const { playback, catalogRuntime, segments, episodes, source, isPanelOpen, onSeek, onAdvance, onEnd } = inputs;
  const advance = useStableCallback(onAdvance);
  const close = useStableCallback(onEnd);
  const [prompts] = useState(() => createPromptsStore(systemClock, { advance, close, seek: onSeek }));
  const skipIntro = useSettings(({ settings }) => settings.skipIntro);
  const autoPlayNext = useSettings(({ settings }) => settings.autoPlayNext);
  const isInParty = useWatchParty(playsWithParty);
  const startsItself = useSettings(({ settings }) => startsNextEpisode(settings, isInParty));
  const isGuest = useWatchParty(isPartyGuest);
  const roomAllows = useWatchParty((party) => party.isHost && party.settings.autoplayNext !== false);
  const autoNext = autoPlayNext && (!isInParty || roomAllows);
  // Otherwise, auto play could go through a season of clips such as "Limit reached", and mark each episode as watched.
  const seemsClip = useStableCallback((seconds: number) => mayBeClip(seconds, catalogRuntime, source.sizeBytes));

  useEffect(() => {
    const next = nextEpisode(episodes, Date.now());
    const update = () => {
      const { time, duration, endCountsFrom, isLive, isClip, resuming } = playback.store.getState();
      // While resuming, the film is still at its start. Skipping an intro there would lose the resume position.
      if (resuming) return;
      prompts.getState().update({
        time,
        duration,
        endCountsFrom,
        isLive,
        segments,
        skipIntro,
        next: isClip || seemsClip(duration) ? undefined : next,
        autoNext,
        isInParty,
        isPartyGuest: isGuest,
        isPanelOpen,
      });
    };
    update();
    // Updates in a microtask, after the engine's own update, since the prompts may seek or close the screen.
    let isCurrent = true;
    const end = playback.store.subscribe((state, before) => {
      // After a seek to the end, the position no longer changes, so the change of `endCountsFrom` triggers the update.
      const hasSettled = state.endCountsFrom < before.endCountsFrom && !state.paused;
      if (state.time === before.time && state.duration === before.duration && !hasSettled) return;
      queueMicrotask(() => isCurrent && update());
    });
    return () => {
      isCurrent = false;
      end();
    };
  }, [prompts, playback, segments, episodes, seemsClip, skipIntro, autoNext, isInParty, isGuest, isPanelOpen]);
  useEffect(() => prompts.getState().stop, [prompts]);

  // After an episode from a media server, the next one plays from there too, without a choice of source.
  return { prompts, autoNext, choosesSource: !startsItself && !source.mediaServer };
}
