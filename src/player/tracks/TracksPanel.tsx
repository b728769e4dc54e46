import { type ReactNode, useState } from 'react';
import { useWindowDimensions } from 'react-native';
import { useStore } from 'zustand';
import { useShallow } from 'zustand/react/shallow';
import type { ServerPlayRef } from '#/core/servers/mediaServerTypes';
import { useSettings } from '#/core/settings/SettingsProvider';
import { t } from '#/i18n/messages';
import { useEngineState } from '#/playback/usePlayerEngine';
import { subtitleLanguageOrder } from '#/subtitles/choice/subtitleRanking';
import { OFF_KEY, type SubtitlePanelEntry, subtitleToTurnOn } from '#/subtitles/panel/trackPanelModel';
import { KinzoSwitch } from '#/ui/controls/KinzoSwitch';
import { GLASS } from '#/ui/theme/glassTokens';
import type { ControlsStore, SubtitleView } from '../controls/controlsStore';
import { PlayerSidePanel } from '../panels/PlayerSidePanel';
import { playerSidePanelWidthFor } from '../panels/sidePanelSize';
import type { Playback } from '../playback';
import { Segmented } from './Segmented';
import { TimingView } from './TimingView';
import { AudioList, SubtitleList } from './TrackLists';
import {
  audioChange,
  audioListProps,
  automaticSubtitleKey,
  type ServerTrackSelection,
  selectedSubtitleKey,
  subtitleChange,
  subtitleEntries,
  type TrackChange,
} from './trackChoices';

const MIN_WIDTH_FOR_TITLE = 380;

interface TracksPanelProps {
  playback: Playback;
  /** Null while the panel is closed. */
  menu: 'audio' | 'subtitles' | null;
  server: ServerPlayRef | undefined;
  onServerTracks: (tracks: ServerTrackSelection) => void;
  controls: ControlsStore;
  styleView: ReactNode;
  backdrop: ReactNode;
  spaceBelow: number;
  onClose: () => void;
}

/** Panel for audio tracks, and for subtitles with their timing and style. */
export function TracksPanel(props: TracksPanelProps) {
  const { playback, menu, server, onServerTracks, controls, styleView, backdrop, onClose } = props;
  const { subtitleView: subView, setSubtitleView } = useStore(controls);
  const { width, height } = useWindowDimensions();
  const settings = useSettings((state) => state.settings);
  const { audioLanguage, subtitleLanguage, secondarySubtitleLanguage } = settings;
  const tracks = useEngineState(
    playback,
    useShallow((state) => ({
      audioTracks: state.audioTracks,
      selectedAudioTrackId: state.selectedAudioTrackId,
      subtitleTracks: state.subtitleTracks,
      selectedSubtitleId: state.selectedSubtitleId,
      onlineSubtitles: state.onlineSubtitles,
      activeOnlineSubIdx: state.activeOnlineSubIdx,
      syncActive: state.subtitleSyncActive,
      timingSupport: state.subtitleTimingSupport,
      offset: state.appliedSubtitleOffset,
      duration: state.isLive ? 0 : state.duration,
    })),
  );
  // Opening the panel resets its filters, even if its exit animation is still running.
  const [opening, setOpening] = useState({ isOpen: false, menu: menu ?? 'subtitles', count: 0 });
  if (menu && (!opening.isOpen || menu !== opening.menu)) setOpening({ isOpen: true, menu, count: opening.count + 1 });
  if (!menu && opening.isOpen) setOpening({ ...opening, isOpen: false });

  function apply({ command, server: serverTracks }: TrackChange) {
    if (command) playback.sendCommand(command);
    if (serverTracks) onServerTracks(serverTracks);
  }
  function choose(change: TrackChange) {
    apply(change);
    onClose();
  }

  const panel = { visible: menu !== null, onClose, scrimOpacity: GLASS.playerScrimStyleTabOpacity };
  if (opening.menu === 'audio') {
    return (
      <PlayerSidePanel {...panel} title={t('Audio')}>
        <AudioList
          key={opening.count}
          {...audioListProps(tracks, server)}
          preferred={audioLanguage ? [audioLanguage] : []}
          onSelect={(key) => choose(audioChange(key, server))}
        />
      </PlayerSidePanel>
    );
  }

  const order = subtitleLanguageOrder(subtitleLanguage, secondarySubtitleLanguage);
  const choices = {
    entries: subtitleEntries(tracks, server, order, tracks.duration),
    preferred: [subtitleLanguage, secondarySubtitleLanguage].filter(Boolean),
    selected: selectedSubtitleKey(tracks, server),
  };
  const isOnlyBurnedIn = choices.selected !== null && selectedSubtitleKey(tracks, undefined) === null;
  const views: { id: SubtitleView; label: string }[] = [
    { id: 'tracks', label: t('Tracks') },
    { id: 'timing', label: t('Timing') },
    { id: 'style', label: t('Style') },
  ];

  return (
    <PlayerSidePanel
      {...panel}
      title={playerSidePanelWidthFor(width, height) >= MIN_WIDTH_FOR_TITLE ? t('Subtitles') : undefined}
      aria-label={t('Subtitles')}
      titleAccessory={
        <SubtitleSwitch
          key={opening.count}
          {...choices}
          automatic={automaticSubtitleKey(tracks, settings, tracks.duration)}
          onSelect={(key) => apply(subtitleChange(key, server, playback.store.getState()))}
        />
      }
      headerActions={<Segmented label={t('Subtitle view')} chips={views} chosen={subView} onChoose={setSubtitleView} />}
      backdrop={backdrop}
      spaceBelow={props.spaceBelow}
    >
      {subView === 'tracks' && (
        <SubtitleList
          key={opening.count}
          {...choices}
          onSelect={(key) => choose(subtitleChange(key, server, playback.store.getState()))}
          syncActive={tracks.syncActive}
          onUndoSync={() => playback.sendCommand({ type: 'undoSubtitleSync' })}
        />
      )}
      {subView === 'timing' && (
        <TimingView
          isOn={choices.selected !== null}
          support={isOnlyBurnedIn ? 'none' : tracks.timingSupport}
          offset={tracks.offset}
          onOffset={(offsetSeconds) => playback.sendCommand({ type: 'setSubtitleOffset', offsetSeconds })}
        />
      )}
      {subView === 'style' && styleView}
    </PlayerSidePanel>
  );
}

interface SubtitleSwitchProps {
  entries: readonly SubtitlePanelEntry[];
  preferred: readonly string[];
  selected: string | null;
  automatic: string | null;
  onSelect: (key: string) => void;
}

/** While the panel is open, switching off and on again restores the same subtitle. */
function SubtitleSwitch({ entries, preferred, selected, automatic, onSelect }: SubtitleSwitchProps) {
  const [lastOn, setLastOn] = useState(selected);
  if (selected !== null && selected !== lastOn) setLastOn(selected);
  return (
    <KinzoSwitch
      label={t('Subtitles on')}
      value={selected !== null}
      disabled={selected === null && entries.length === 0}
      onChange={(on) => onSelect((on && subtitleToTurnOn(entries, preferred, lastOn ?? automatic)?.key) || OFF_KEY)}
    />
  );
}
