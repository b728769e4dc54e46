import { useEffect, useState } from 'react';
import type { AddonVideo } from '#/addons/addonTypes';
import { useSteadyCallback } from '#/cards/useSteadyCallback';
import { systemClock } from '#/core/clock';
import { useSettings } from '#/core/settings/SettingsProvider';
import { useWatchParty } from '#/party/WatchPartyProvider';
import type { SkipSegments } from '#/playback/segments/skipSegments';
import { startsNextEpisode } from '#/sources/streamsRoute';
import { type EpisodeList, nextEpisode } from '../episodes/episodeList';
import { isPartyGuest, playsWithParty } from '../party/partyRole';
import type { Playback } from '../playback';
import type { CurrentSource } from '../playerSource';
import { createPromptsStore } from './promptsStore';

interface PromptInputs {
  playback: Playback;
  segments: SkipSegments;
  episodes: EpisodeList;
  source: CurrentSource;
  isPanelOpen: boolean;
  onSeek(time: number): void;
  onAdvance(video: AddonVideo): void;
  onEnd(): void;
}

/** Feeds the position to the prompts without redrawing the screen. */
export function usePrompts(inputs: PromptInputs) {
  const { playback, segments, episodes, source, isPanelOpen, onSeek, onAdvance, onEnd } = inputs;
  const advance = useSteadyCallback(onAdvance);
  const close = useSteadyCallback(onEnd);
  const [prompts] = useState(() => createPromptsStore(systemClock, { advance, close, seek: onSeek }));
  const skipIntro = useSettings(({ settings }) => settings.skipIntro);
  const autoPlayNext = useSettings(({ settings }) => settings.autoPlayNext);
  const isInParty = useWatchParty(playsWithParty);
  const startsItself = useSettings(({ settings }) => startsNextEpisode(settings, isInParty));
  const isGuest = useWatchParty(isPartyGuest);
  const roomAllows = useWatchParty((party) => party.isHost && party.settings.autoplayNext !== false);
  const autoNext = autoPlayNext && (!isInParty || roomAllows);

  useEffect(() => {
    const next = nextEpisode(episodes, Date.now());
    const update = () => {
      const { time, duration, settledFrom, isLive, resuming } = playback.store.getState();
      // A film that resumes passes its start, and skipping the intro there would lose the place.
      if (resuming) return;
      prompts.getState().update({
        time,
        duration,
        settledFrom,
        isLive,
        segments,
        skipIntro,
        next,
        autoNext,
        isInParty,
        isPartyGuest: isGuest,
        isPanelOpen,
      });
    };
    update();
    // After the engine has finished its own step: an answer to it may be a seek, or the end of the screen.
    let isCurrent = true;
    const end = playback.store.subscribe((state, before) => {
      // A film that a seek has taken to its end stands there until that counts, unless it is paused.
      const hasSettled = state.settledFrom < before.settledFrom && !state.paused;
      if (state.time === before.time && state.duration === before.duration && !hasSettled) return;
      queueMicrotask(() => isCurrent && update());
    });
    return () => {
      isCurrent = false;
      end();
    };
  }, [prompts, playback, segments, episodes, skipIntro, autoNext, isInParty, isGuest, isPanelOpen]);
  useEffect(() => prompts.getState().stop, [prompts]);

  // What comes from a media server goes on from there.
  return { prompts, autoNext, choosesSource: !startsItself && !source.mediaServer };
}
