import { useRef, useState } from 'react';
import { type GestureResponderEvent, Text, View } from 'react-native';
import { clamp } from '#/core/values/numbers';
import { formatPlayerTime } from '#/core/values/times';
import { t } from '#/i18n/messages';
import type { ThumbAt } from '#/mediaservers/thumbnails/seekThumbnails';
import { isFocusVisible } from '#/platform/input/focus';
import { claimSwipes } from '#/platform/input/swipes';
import { transition } from '#/platform/views/transitions';
import { FOLLOWS_FINGER } from '#/platform/views/viewStyles';
import type { SkipSegments } from '#/playback/segments/skipSegments';
import { useEngineState } from '#/playback/usePlayerEngine';
import { sliderKeyHandler } from '#/ui/controls/sliderKeyHandler';
import { radius } from '#/ui/theme/layoutTokens';
import { motion } from '#/ui/theme/motion';
import { themed, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { type Playback, seekableEnd } from '../playback';
import { SeekScrubBubble } from './SeekScrubBubble';
import { PostCreditsMarks, SegmentSpans } from './SegmentMarks';
import { fractionAtX, timeAtX } from './scrubMath';

const SEEK_BAR_REST_HEIGHT = 4;
const SEEK_BAR_DRAG_SCALE = 1.5;
const THUMB_SIZE = 16;
const KEY_SECONDS = 10;

interface SeekTrackProps {
  playback: Playback;
  segments: SkipSegments;
  serverThumbAt: ThumbAt | undefined;
  /** False for guests of a party. */
  canSeek: boolean;
  onScrubbing: (scrubbing: boolean) => void;
  onSeek: (time: number) => void;
}

/** The seek bar between the current time and the duration. Only this component re-renders on progress and drags. */
export function SeekTrack({ playback, segments, serverThumbAt, canSeek, onScrubbing, onSeek }: SeekTrackProps) {
  const styles = useThemedStyles(themedStyles);
  const time = useEngineState(playback, (state) => state.time);
  const duration = useEngineState(playback, (state) => state.duration);
  const end = useEngineState(playback, seekableEnd);
  const bufferedTime = useEngineState(playback, (state) => state.bufferedTime);
  const [width, setWidth] = useState(0);
  // `x` is kept after the drag, for the bubble's fade-out.
  const [drag, setDrag] = useState<{ x: number; active: boolean } | null>(null);
  const stripLeft = useRef(0);
  // While the slider has the focus, screen readers speak each change of its value: after a seek, but not every second.
  const isPaused = useEngineState(playback, (state) => state.paused);
  const [isFocused, setFocused] = useState(false);
  const [spoken, setSpoken] = useState({ time, last: time });
  if (spoken.last !== time) {
    const isProgress = isFocused && !isPaused && time > spoken.last && time < spoken.last + 2;
    setSpoken({ time: isProgress ? spoken.time : time, last: time });
  }
  const valueTime = Math.floor(spoken.time);

  // While `end` is unknown, every touch would seek to 0 and lose the resume position.
  const takesInput = canSeek && end > 0;
  const placeOf = (seconds: number) => (end > 0 ? clamp(seconds / end, 0, 1) * width : 0);
  const length = duration > 0 ? formatPlayerTime(duration) : '';
  const dragging = drag?.active ?? false;
  const head = drag?.active ? drag.x : placeOf(time);
  const marks = { segments, duration, trackWidth: width };
  const fade = transition(dragging ? 120 : 180, { opacity: motion.ease, transform: motion.ease });

  const fingerX = ({ nativeEvent }: GestureResponderEvent) =>
    fractionAtX(nativeEvent.pageX - stripLeft.current, width) * width;
  const follow = (event: GestureResponderEvent) => setDrag({ x: fingerX(event), active: true });
  const endDrag = () => {
    setDrag((last) => last && { ...last, active: false });
    onScrubbing(false);
  };

  return (
    <View style={styles.row}>
      <Text style={styles.time}>{formatPlayerTime(time)}</Text>
      <View
        ref={claimSwipes}
        role="slider"
        tabIndex={0}
        aria-label={t('Position')}
        aria-disabled={!canSeek}
        aria-valuemin={0}
        aria-valuemax={Math.floor(end)}
        aria-valuenow={valueTime}
        aria-valuetext={length ? `${formatPlayerTime(valueTime)} / ${length}` : formatPlayerTime(valueTime)}
        onFocus={({ target }) => setFocused(isFocusVisible(target))}
        onBlur={() => setFocused(false)}
        onLayout={(event) => setWidth(event.nativeEvent.layout.width)}
        onKeyDown={takesInput ? sliderKeyHandler(time, { min: 0, max: end, step: KEY_SECONDS }, onSeek) : undefined}
        onStartShouldSetResponder={() => takesInput}
        onResponderTerminationRequest={() => false}
        onResponderGrant={(event) => {
          stripLeft.current = event.nativeEvent.pageX - event.nativeEvent.locationX;
          follow(event);
          onScrubbing(true);
        }}
        onResponderMove={follow}
        onResponderRelease={(event) => {
          endDrag();
          onSeek(timeAtX(fingerX(event), width, end));
        }}
        onResponderTerminate={endDrag}
        style={[styles.strip, canSeek && styles.pointer, FOLLOWS_FINGER]}
      >
        <View style={[styles.track, fade, { transform: [{ scaleY: dragging ? SEEK_BAR_DRAG_SCALE : 1 }] }]}>
          <View style={[styles.fill, styles.buffered, { width: placeOf(Math.max(time, bufferedTime)) }]} />
          <SegmentSpans {...marks} tone="ahead" />
          <View style={[styles.fill, styles.played, { width: head }]} />
          <View style={[styles.fill, { width: Math.max(0, head - SEEK_BAR_REST_HEIGHT) }]}>
            <SegmentSpans {...marks} tone="played" />
          </View>
          <PostCreditsMarks {...marks} />
        </View>
        <View aria-hidden={!dragging} style={[styles.dragLayer, fade, { opacity: dragging ? 1 : 0 }]}>
          {drag && (
            <>
              <View style={[styles.thumb, { transform: [{ translateX: head - THUMB_SIZE / 2 }] }]} />
              <SeekScrubBubble
                seconds={Math.floor(timeAtX(drag.x, width, end))}
                x={drag.x}
                trackWidth={width}
                serverThumbAt={serverThumbAt}
              />
            </>
          )}
        </View>
      </View>
      <Text style={styles.time}>{length}</Text>
    </View>
  );
}

const themedStyles = themed((colors) => ({
  // Time runs from left to right in every language.
  row: { flexDirection: 'row', alignItems: 'center', gap: 10, direction: 'ltr', pointerEvents: 'box-none' },
  time: {
    minWidth: 46,
    color: '#fff',
    fontSize: 13,
    fontWeight: '600',
    fontVariant: ['tabular-nums'],
    textAlign: 'center',
    pointerEvents: 'none',
  },
  strip: { flex: 1, height: 44, justifyContent: 'center', borderRadius: radius.sm },
  pointer: { cursor: 'pointer' },
  track: {
    height: SEEK_BAR_REST_HEIGHT,
    borderRadius: radius.full,
    backgroundColor: 'rgba(255, 255, 255, 0.24)',
    overflow: 'hidden',
    pointerEvents: 'none',
  },
  fill: { position: 'absolute', top: 0, bottom: 0, left: 0, overflow: 'hidden' },
  buffered: { backgroundColor: colors.progressBarBuffer },
  played: { borderRadius: radius.full, backgroundColor: colors.primary },
  dragLayer: { position: 'absolute', top: 0, right: 0, bottom: 0, left: 0, pointerEvents: 'none' },
  thumb: {
    position: 'absolute',
    top: (44 - THUMB_SIZE) / 2,
    left: 0,
    width: THUMB_SIZE,
    height: THUMB_SIZE,
    borderRadius: radius.full,
    backgroundColor: colors.primary,
  },
}));
