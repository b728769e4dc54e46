import { createStore } from 'zustand/vanilla';
import { shallow } from 'zustand/vanilla/shallow';
import { clamp } from '#/core/values/numbers';
import { audioForOtherEngine, audioForTracks, audioStartState, withViewerAudio } from './choice/audioChoice';
import { findSavedTrack, findSubtitleInLanguage, subtitleSourceKey } from './choice/chosenTracks';
import { classifyEmbeddedSubtitleTrack } from './choice/embeddedTrackKind';
import { playerAudioTrack } from './choice/playerTracks';
import {
  currentOffset,
  findSaved,
  missingFileLanguage,
  namesFile,
  type SubtitleSelection,
  subtitleStartState,
  subtitleValueToSave,
  wantedChoice,
  withOffset,
  withOnlineList,
  withoutRestored,
  withRefused,
  withRestored,
  withViewerSelection,
} from './choice/subtitleChoice';
import { type CueText, NO_CUE_TEXT } from './cues/subtitleCues';
import { createActiveFile } from './session/activeFile';
import { createAutomaticChoice } from './session/automaticChoice';
import { createAutomaticSync } from './session/automaticSync';
import { createCueText, createEmbeddedText, secondsSinceReport, type TimestampedPlayback } from './session/cueTexts';
import { createEmbeddedTracks } from './session/embeddedTracks';
import { createOnlineSearch, streamKeyOf, titleKeyOf } from './session/onlineSearch';
import { type TrackServices, trackServices } from './session/trackServices';
import { changedFields, trackStateOf } from './session/trackState';
import { SUBTITLE_OFFSET_LIMIT_S } from './timing/subtitleOffset';
import { subtitleTimingFileKey } from './timing/subtitleTimingMemory';
import type {
  OnlineSubtitle,
  PlayerAudioTrack,
  PlayerSubtitleTrack,
  SavedTrackChoices,
  TrackCommand,
  TrackInput,
  TrackSession,
} from './trackTypes';

/**
 * Each event, command and late response changes its own part of the state, then calls `update`. That runs all stages
 * in order, from the search to the displayed text, and publishes once, so that subscribers never see an intermediate
 * state.
 */
export function createTrackSession(firstInput: TrackInput, services: TrackServices = trackServices): TrackSession {
  const { clock } = services;
  let input = firstInput;
  let isOpen = false;
  let playback: TimestampedPlayback = { time: 0, duration: 0, paused: true, rate: 1, at: 0, ran: 0 };
  let audioTracks: readonly PlayerAudioTrack[] = [];
  let audio = audioStartState(input.initialAudioTrackId);
  /** Keys in the timing memory for the offset that all embedded tracks of a video share. */
  const embeddedKeys = ({ stream }: TrackInput) => [subtitleTimingFileKey(stream.url), 'embedded'] as const;
  const startStateOf = (from: TrackInput) =>
    subtitleStartState(from, services.timingMemory.correction(...embeddedKeys(from)).ms / 1000);
  let choice = startStateOf(input);

  const search = createOnlineSearch(services, update);
  const embedded = createEmbeddedTracks(services, update);
  const automaticChoice = createAutomaticChoice(services, update);
  const file = createActiveFile(services, { searchInfo: search.searchInfo, onLoaded, onFailed });
  const sync = createAutomaticSync(services, update);
  const cueText = createCueText(clock, update);
  const embeddedText = createEmbeddedText(clock, update);

  const stateWith = (activeCue: CueText) =>
    trackStateOf(input, audio, choice, {
      audioTracks,
      subtitleTracks: embedded.tracks(),
      onlineSubtitles: search.entries(),
      activeCue,
      subtitleSyncActive: sync.cues() !== undefined,
      subtitleSyncNoticeId: sync.noticeId(),
    });
  const store = createStore(() => stateWith(NO_CUE_TEXT));

  const titleId = () => input.catalogId || input.imdbId || '';
  const recall = (saved: string) => services.chosenTracks.read(titleId(), saved);
  const isFullText = (track: PlayerSubtitleTrack) =>
    classifyEmbeddedSubtitleTrack(track, embedded.tracks(), playback.duration || null).kind === 'full';
  const isFull = (selection: SubtitleSelection) =>
    selection.kind === 'embedded'
      ? isFullText(selection.track)
      : selection.kind === 'online' && !selection.entry.partialKind;
  const savedLookup = {
    track: (saved: string) =>
      findSavedTrack(embedded.tracks(), saved.replace(/^embedded:/, ''), () => recall(saved), isFullText),
    file: (files: readonly OnlineSubtitle[], language: string) =>
      findSubtitleInLanguage(files, language, () => recall(`addon:${language}`)),
    fileLanguage: (id: string) => services.chosenTracks.readFileLanguage(titleId(), `addon:${id}`),
  };
  /** The offset that was saved with the choice. */
  const savedOffset = () => (choice.toRestore === input.initialSubtitleId && input.initialSubtitleOffset) || 0;

  /**
   * Whether the chosen subtitle had more dialogue than `found`. False for a choice made on another device, since its kind
   * is unknown, and for a file found by its id, which is the chosen one itself.
   */
  function hadMoreDialogue(found: SubtitleSelection): boolean {
    const saved = choice.toRestore ?? '';
    if (namesFile(saved) || isFull(found)) return false;
    const chosen = recall(saved);
    return chosen.title !== '' && chosen.isFull;
  }

  /** Remembers the titles of the chosen tracks too, since the saved choices only contain a language. */
  function rememberTracks(): void {
    const wanted = wantedChoice(choice);
    const subtitleId = subtitleValueToSave(wanted);
    const { selection } = wanted;
    const voice = audioTracks.find(({ id }) => audio.byViewer && id === audio.id);
    const remember = (saved: string, title: string, isFull: boolean) =>
      titleId() && services.chosenTracks.write(titleId(), saved, { title, isFull });
    if (subtitleId && selection.kind === 'embedded') remember(subtitleId, selection.track.title, isFull(selection));
    if (subtitleId && selection.kind === 'online') {
      const { entry } = selection;
      remember(`addon:${entry.languageCode}`, subtitleSourceKey(entry), isFull(selection));
    }
    if (audio.saved && voice) remember(audio.saved, voice.title, true);
  }

  function savedChoices(): SavedTrackChoices {
    const wanted = wantedChoice(choice);
    const { toRestore } = wanted;
    const subtitleId = subtitleValueToSave(wanted);
    return {
      // Keeps a saved subtitle that isn't available now, for example offline, so that the next playback can restore it.
      // Its own offset is kept too, not that of its replacement.
      ...(toRestore && { subtitleId: toRestore, subtitleOffset: savedOffset() }),
      ...(subtitleId && { subtitleId, subtitleOffset: currentOffset(wanted) }),
      ...(audio.saved && { audioTrackId: audio.saved }),
    };
  }

  function update(): void {
    if (!isOpen) return;
    const { settings, engine, stream } = input;
    search.follow(input);
    embedded.follow(input);
    const online = search.results(choice.selection.kind !== 'none');
    choice = withOnlineList(choice, online.entries);
    const language = missingFileLanguage(choice, savedLookup, online);
    if (language) choice = { ...choice, toRestore: `addon:${language}` };
    const found = findSaved(choice, savedLookup, online);
    const partial = found && hadMoreDialogue(found) ? found : undefined;
    if (found && !partial) choice = withRestored(choice, found, savedOffset());
    const { duration } = playback;
    choice = automaticChoice.follow(choice, { embedded: embedded.tracks(), online, settings, duration, partial });

    const { selection } = choice;
    const entry = selection.kind === 'online' ? selection.entry : undefined;
    file.follow(entry, stream.url);
    sync.follow({
      subtitleKey: `${titleKeyOf(input)}|${entry?.id}`,
      cues: file.cues(),
      reference: embedded.reference(),
      isOn: settings.subtitleAutoSync !== false,
      offset: currentOffset(choice),
      isTimedByHand: file.isTimedByHand(currentOffset(choice)),
      engine,
    });
    if (sync.cues()) file.noteSynced();

    const onlineText = cueText.read(sync.cues() ?? file.cues() ?? [], currentOffset(choice), playback);
    if (entry || selection.kind === 'off') embeddedText.clear();
    const changed = changedFields(store.getState(), stateWith(entry ? onlineText : embeddedText.text()));
    if (changed.selectedTextTrack) embeddedText.noteTrackChange();
    if (Object.keys(changed).length > 0) store.setState(changed);
  }

  /** A subtitle that the user has just chosen stays selected, even if it shows nothing. */
  function onFailed(entry: OnlineSubtitle, isRefused: boolean): void {
    if (choice.origin === 'user') return;
    // A daily limit applies to all files of an add-on.
    search.drop((other) => other === entry || (isRefused && other.sourceAddonId === entry.sourceAddonId));
    if (isRefused || choice.refused) choice = withRefused(choice, entry);
    else if (choice.origin === 'restored') choice = withoutRestored(entry);
    update();
  }

  function onLoaded(rememberedOffset: number): void {
    const { refused, selection, offset } = choice;
    // A file that was refused at first needs no replacement any more.
    if (refused?.selection === selection) choice = { ...refused, offset };
    const saved = subtitleValueToSave(choice);
    // If the add-on lists other files next time, the language tells which of them to take.
    if (saved && titleId() && choice.selection.kind === 'online')
      services.chosenTracks.writeFileLanguage(titleId(), saved, choice.selection.entry.languageCode);
    if (rememberedOffset !== 0 && currentOffset(choice) === 0) {
      choice = withOffset(choice, rememberedOffset);
      services.breadcrumb('sub_timing:restored:manual');
    }
    update();
  }

  function setInput(next: TrackInput): void {
    const isOtherStream = streamKeyOf(next) !== streamKeyOf(input);
    if (isOtherStream || next.engine !== input.engine) {
      audioTracks = [];
      audio = isOtherStream ? audioStartState(next.initialAudioTrackId) : audioForOtherEngine(audio);
      embedded.forget();
      embeddedText.clear();
    }
    if (isOtherStream) {
      choice = startStateOf(next);
      automaticChoice.stop();
    }
    input = next;
    update();
  }

  function setOffset(seconds: number): void {
    const offset = clamp(seconds || 0, -SUBTITLE_OFFSET_LIMIT_S, SUBTITLE_OFFSET_LIMIT_S);
    if (offset === currentOffset(choice)) return;
    if (choice.selection.kind === 'embedded')
      services.timingMemory.putCorrection(...embeddedKeys(input), { ms: Math.round(offset * 1000), byHand: true });
    else file.noteCorrection(offset, sync.cues() !== undefined);
    choice = withOffset(choice, offset);
  }

  function send(command: TrackCommand): void {
    switch (command.type) {
      case 'selectAudioTrack': {
        const track = audioTracks.find(({ id }) => id === command.id);
        if (track) audio = withViewerAudio(track);
        break;
      }
      case 'selectSubtitle': {
        const track = embedded.tracks().find(({ id }) => id === command.id);
        if (track) choice = withViewerSelection(choice, { kind: 'embedded', track });
        else if (command.id === null || command.id === 'off') choice = withViewerSelection(choice, { kind: 'off' });
        break;
      }
      case 'selectOnlineSubtitle': {
        const entry = search.entries()[command.idx];
        if (entry) choice = withViewerSelection(choice, { kind: 'online', entry });
        break;
      }
      case 'setSubtitleOffset':
        setOffset(command.offsetSeconds);
        break;
      case 'undoSubtitleSync':
        sync.undo();
    }
    rememberTracks();
    update();
  }

  return {
    store,
    setInput,
    send,
    open() {
      isOpen = true;
      update();
      return () => {
        isOpen = false;
        for (const stage of [search, embedded, automaticChoice, file, sync, cueText]) stage.stop();
        embeddedText.clear();
      };
    },
    setPlayback({ time, duration, paused, rate }) {
      const { at, ran } = playback;
      if (shallow({ time, duration, paused, rate, at, ran }, playback)) return;
      // Adds the time since the last report if the position is the same. A pause often reports the previous position
      // again, although playback has advanced.
      const now = clock.now();
      const past = time === playback.time ? secondsSinceReport(playback, now) : 0;
      playback = { time, duration, paused, rate, at: now, ran: past };
      update();
    },
    handlers: {
      onAudioTracks({ nativeEvent }) {
        audioTracks = nativeEvent.audioTracks.map(playerAudioTrack);
        audio = audioForTracks(audio, audioTracks, input.settings.audioLanguage, recall);
        update();
      },
      onTextTracks: ({ nativeEvent }) => embedded.takeTracks(nativeEvent.textTracks),
      onSubtitleCueTimes: ({ nativeEvent }) => embedded.takeCueTimes(nativeEvent),
      onTimedText: ({ nativeEvent }) => embeddedText.take(nativeEvent),
    },
    savedChoices,
  };
}
