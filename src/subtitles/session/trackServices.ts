import { addonService } from '#/addons/addonService';
import { createAddonHttp } from '#/addons/protocol/addonHttp';
import { type Clock, systemClock } from '#/core/clock';
import { sessionBreadcrumbs } from '#/core/reports/breadcrumbs';
import { reportError } from '#/core/reports/telemetry';
import { storage } from '#/core/storage';
import { openHttp } from '#/platform/http';
import { type ChosenTracks, createChosenTracks } from '../choice/chosenTracks';
import { type LoadedSubtitle, loadSubtitleFile } from '../files/subtitleDownload';
import { createStreamProbe, type StreamProbe } from '../search/streamProbe';
import { type SubtitleQuery, searchSubtitles } from '../search/subtitleSearch';
import { createStoredEntries } from '../storedEntries';
import type { SubtitleSyncResult } from '../sync/syncTypes';
import { createSubtitleTimingMemory, type SubtitleTimingMemory } from '../timing/subtitleTimingMemory';
import type { OnlineSubtitle } from '../trackTypes';

/** None of these functions throws. */
export interface TrackServices {
  clock: Clock;
  probe: StreamProbe;
  search(query: SubtitleQuery): Promise<OnlineSubtitle[]>;
  load(entry: OnlineSubtitle, signal: AbortSignal): Promise<LoadedSubtitle>;
  /** The latest alignments, so that none is computed again, and an undone one stays undone. */
  syncMemory: Map<string, { result: SubtitleSyncResult; undone: boolean }>;
  timingMemory: SubtitleTimingMemory;
  chosenTracks: ChosenTracks;
  breadcrumb(text: string): void;
  log(line: string): void;
  reportTiming(context: string): void;
}

const byteSource = { openHttp, clock: systemClock };
const addonHttp = createAddonHttp();
const stored = (storageKey: string) => createStoredEntries(storage, storageKey, systemClock.now);

export const trackServices: TrackServices = {
  clock: systemClock,
  probe: createStreamProbe(byteSource),
  search: (query) => searchSubtitles(query, addonService.getActiveAddons(), addonHttp),
  load: (entry, signal) =>
    loadSubtitleFile(entry, signal, { ...byteSource, isNetworkClosed: addonService.isNetworkClosed }),
  syncMemory: new Map(),
  timingMemory: createSubtitleTimingMemory(stored('kinzo.subtitleTimingMemory.v1')),
  chosenTracks: createChosenTracks(stored('kinzo.chosenTracks.v1'), stored('kinzo.subtitleLanguages.v1')),
  breadcrumb: (text) => sessionBreadcrumbs.subtitlePick(text),
  log: (line) => console.log(`[Player] subtitle ${line}`),
  reportTiming: (context) =>
    void reportError({
      category: 'playback',
      errorType: 'subtitle_timing',
      message: 'subtitle timing',
      stage: 'subtitles',
      context,
    }),
};
