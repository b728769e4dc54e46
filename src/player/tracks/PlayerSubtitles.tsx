import { useEffect, useState } from 'react';
import { StyleSheet, useWindowDimensions, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { useStore } from 'zustand';
import type { ServerPlayRef } from '#/core/servers/mediaServerTypes';
import { useEngineState } from '#/playback/usePlayerEngine';
import { useBottomNavigationInset } from '#/playback/view/systemUi';
import { SubtitleDragSurface } from '#/subtitles/style/SubtitleDragSurface';
import { LiveSubtitleLayer } from '#/subtitles/style/SubtitleLayer';
import { SubtitleStyleTab } from '#/subtitles/style/SubtitleStyleTab';
import { createSubtitleDraftStore, EMPTY_SUBTITLE_DRAFT } from '#/subtitles/style/subtitleDraft';
import { SUBTITLE_SAMPLE_CUE } from '#/subtitles/style/subtitleStyleOptions';
import { usePhoneSubtitle } from '#/subtitles/style/usePhoneSubtitle';
import { type ControlsStore, isAdjustingSubtitles } from '../controls/controlsStore';
import { PLAYER_SIDE_PANEL_GAP, playerSidePanelWidthFor } from '../panels/sidePanelSize';
import type { Playback } from '../playback';
import { TracksPanel } from './TracksPanel';
import type { ServerTrackSelection } from './trackChoices';

/** Height of the timing view with its longest note. */
const TIMING_PANEL_HEIGHT = 250;

interface PlayerSubtitlesProps {
  playback: Playback;
  controls: ControlsStore;
  server: ServerPlayRef | undefined;
  /** Requests a transcoded stream with these tracks from the media server. */
  onServerTracks: (tracks: ServerTrackSelection) => void;
}

/** The subtitles on the video, and the panel to choose and style them. */
export function PlayerSubtitles({ playback, controls, server, onServerTracks }: PlayerSubtitlesProps) {
  const { width, height } = useWindowDimensions();
  const insets = useSafeAreaInsets();
  const navigationInset = useBottomNavigationInset();
  const { style, layout, setLayout } = usePhoneSubtitle();
  const [draft] = useState(createSubtitleDraftStore);
  const [layerHeight, setLayerHeight] = useState(0);
  const menu = useStore(controls, ({ panel }) => (panel === 'audio' || panel === 'subtitles' ? panel : null));
  const isSetting = useStore(controls, isAdjustingSubtitles);
  const isStyling = useStore(controls, (state) => isAdjustingSubtitles(state) && state.subtitleView === 'style');
  const bottomBarHeight = useStore(controls, (state) => (state.visibility === 'hidden' ? 0 : state.bottomBarHeight));
  const closePanel = useStore(controls, (state) => state.closePanel);

  useEffect(() => {
    if (!menu) draft.setState(EMPTY_SUBTITLE_DRAFT);
  }, [menu, draft]);

  // In portrait, the video fills only the middle of the window. Subtitles sized by the full height would be too wide.
  const isUpright = height > width;
  const margin = isUpright ? (height - width) / 2 : 0;
  const rightInset = isSetting && !isUpright ? playerSidePanelWidthFor(width, height) + 2 * PLAYER_SIDE_PANEL_GAP : 0;

  // In portrait, the style panel is above the subtitles. The timing panel is above the whole video, so that the
  // subtitles can be compared with the speakers' lips.
  const spaceBelow = isStyling
    ? height * 0.44
    : Math.min((height + (width * 9) / 16) / 2, height - insets.top - TIMING_PANEL_HEIGHT);

  return (
    <>
      <View style={[styles.area, { top: margin, bottom: margin }]}>
        <PlayingCue
          playback={playback}
          isStyling={isStyling}
          controlsHeight={Math.max(0, bottomBarHeight - margin)}
          store={draft}
          style={style}
          layout={layout}
          safeTop={Math.max(0, insets.top - margin)}
          safeBottom={Math.max(margin, insets.bottom, navigationInset) - margin}
          rightInset={rightInset}
          onHeight={setLayerHeight}
        />
      </View>
      <TracksPanel
        playback={playback}
        menu={menu}
        server={server}
        onServerTracks={onServerTracks}
        controls={controls}
        onClose={closePanel}
        spaceBelow={isSetting && isUpright ? spaceBelow : 0}
        styleView={<SubtitleStyleTab store={draft} />}
        backdrop={
          isStyling && (
            <SubtitleDragSurface
              store={draft}
              layout={layout}
              height={layerHeight}
              labelTop={isUpright ? height - margin + 20 : insets.top + 20}
              onCommit={setLayout}
              onTap={closePanel}
              style={{ end: rightInset }}
            />
          )
        }
      />
    </>
  );
}

type PlayingCueProps = Omit<Parameters<typeof LiveSubtitleLayer>[0], 'cue'> & {
  playback: Playback;
  isStyling: boolean;
};

/**
 * Shows subtitles above the controls, so that they can be read during a pause. While their style is edited, they are
 * shown at their real position, or as a sample if there is no text.
 */
function PlayingCue({ playback, isStyling, ...layer }: PlayingCueProps) {
  const cue = useEngineState(playback, (state) => state.activeCue);
  if (!isStyling) return <LiveSubtitleLayer {...layer} cue={cue} />;
  if (cue.bottom || cue.top) return <LiveSubtitleLayer {...layer} cue={cue} controlsHeight={0} />;
  return <LiveSubtitleLayer {...layer} cue={SUBTITLE_SAMPLE_CUE()} fitLines />;
}

const styles = StyleSheet.create({ area: { position: 'absolute', right: 0, left: 0, pointerEvents: 'none' } });
