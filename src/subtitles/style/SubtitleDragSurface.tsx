import { type ReactNode, useRef } from 'react';
import { type StyleProp, StyleSheet, Text, View, type ViewStyle } from 'react-native';
import { GestureDetector, useCompetingGestures, usePanGesture, useTapGesture } from 'react-native-gesture-handler';
import {
  formatSubtitlePercent,
  SUBTITLE_POSITION_RANGE,
  type SubtitleLayout,
  snapSubtitleValue,
} from '#/core/settings/values/subtitleStyle';
import { t } from '#/i18n/messages';
import { claimSwipes } from '#/platform/input/swipes';
import { colors } from '#/ui/theme/colors';
import { radius } from '#/ui/theme/layoutTokens';
import { EMPTY_SUBTITLE_DRAFT, type SubtitleDraftStore, useSubtitleDraft } from './subtitleDraft';

interface SubtitleDragSurfaceProps {
  store: SubtitleDraftStore;
  /** The stored layout. */
  layout: SubtitleLayout;
  /** Height of the subtitle layer. */
  height: number;
  onCommit: (layout: SubtitleLayout) => void;
  onTap?: () => void;
  style?: StyleProp<ViewStyle>;
  labelTop?: number;
  children?: ReactNode;
}

const DRAG_DISTANCE = 8;

/** Covers the picture, so that a drag moves the subtitles up and down. Shows the value that is being changed. */
export function SubtitleDragSurface(props: SubtitleDragSurfaceProps) {
  const { store, layout, height, onCommit, onTap, style, labelTop = 16, children } = props;
  const draft = useSubtitleDraft(store);
  const startY = useRef(0);

  const follow = ({ absoluteY }: { absoluteY: number }) => {
    if (height <= 0) return;
    const raised = ((startY.current - absoluteY) / height) * 100;
    const positionPercent = snapSubtitleValue(layout.positionPercent + raised, SUBTITLE_POSITION_RANGE);
    if (positionPercent === store.getState().layout?.positionPercent) return;
    store.setState({ layout: { ...layout, positionPercent }, active: 'position' });
  };
  const drag = usePanGesture({
    runOnJS: true,
    maxPointers: 1,
    activeOffsetY: [-DRAG_DISTANCE, DRAG_DISTANCE],
    onBegin: ({ absoluteY }) => {
      startY.current = absoluteY;
    },
    onActivate: follow,
    onUpdate: follow,
    onDeactivate: () => {
      const reached = store.getState().layout;
      if (reached) onCommit(reached);
      store.setState(EMPTY_SUBTITLE_DRAFT);
    },
  });
  const tap = useTapGesture({ runOnJS: true, maxDistance: DRAG_DISTANCE, onActivate: () => onTap?.() });
  const gestures = useCompetingGestures(drag, tap);

  return (
    <GestureDetector gesture={gestures}>
      <View ref={claimSwipes} style={[StyleSheet.absoluteFill, style]}>
        {children}
        {draft.active && draft.layout && (
          <Text style={[styles.label, { top: labelTop }]}>
            {draft.active === 'size'
              ? `${t('Size')} ${formatSubtitlePercent(draft.layout.sizePercent)}`
              : `${t('Height above bottom')} ${formatSubtitlePercent(draft.layout.positionPercent)}`}
          </Text>
        )}
      </View>
    </GestureDetector>
  );
}

const styles = StyleSheet.create({
  label: {
    position: 'absolute',
    alignSelf: 'center',
    paddingVertical: 8,
    paddingHorizontal: 16,
    borderRadius: radius.full,
    backgroundColor: colors.playerControls,
    color: colors.text,
    fontSize: 14,
    fontWeight: '600',
    fontVariant: ['tabular-nums'],
    pointerEvents: 'none',
  },
});
