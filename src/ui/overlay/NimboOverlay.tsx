import { type ComponentRef, type ReactNode, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { Pressable, type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import { trapFocus } from '#/platform/input/focus';
import { ignoreEarlyPresses } from '#/platform/input/presses';
import { onTransitionEnd, transition } from '#/platform/views/transitions';
import { POPUP_SHADOW } from '#/ui/theme/glassTokens';
import { motion } from '#/ui/theme/motion';
import { useThemeColors } from '#/ui/theme/useThemedStyles';
import { BackdropBlur, useCanBlur } from './BackdropBlur';
import { OverlayPortal } from './OverlayPortal';
import { type OverlayLook, overlayMaterial } from './overlayMaterial';
import { isOpenPhase, type OverlayPhase, type OverlayVariant, scrimMotion, surfaceMotion } from './overlayMotion';
import { type ContentFrame, useDraggableFrame } from './useDraggableFrame';
import { useOverlayPhase } from './useOverlayPhase';

export interface NimboOverlayProps {
  visible: boolean;
  /**
   * Called on back, on a press outside the surface, and when a sheet is dragged down. The owner then sets `visible` to
   * false.
   */
  onRequestClose?: () => void;
  variant?: OverlayVariant;
  /** If false, touches outside the surface reach the views beneath. */
  dismissOnScrimPress?: boolean;
  draggable?: boolean;
  blurBehind?: boolean;
  blurScope?: OverlayLook['blurScope'];
  /** Draws the surface as frosted glass; its fill, border colour and clipping then replace those of `surfaceStyle`. */
  material?: boolean;
  scrimColor?: string;
  scrimOpacity?: number;
  /** Drawn above the scrim and under the surface, while the overlay is open. */
  backdrop?: ReactNode;
  surfaceStyle?: StyleProp<ViewStyle>;
  containerStyle?: StyleProp<ViewStyle>;
  'aria-label'?: string;
  /**
   * Identifies the current question, if the overlay shows several in turn. A new question resets focus, and ignores
   * presses for a moment.
   */
  question?: string;
  children?: ReactNode;
}

/** The base of all sheets, dialogs, side panels and menus. */
export function NimboOverlay({ children, ...props }: NimboOverlayProps) {
  const { variant = 'sheet', draggable = true, blurBehind = true, onRequestClose } = props;
  const Frame = useDraggableFrame(variant === 'sheet' && draggable);
  const visible = props.visible && Frame !== null;
  const { phase, ...events } = useOverlayPhase(visible, variant);

  // Keeps the last content until the closing animation ends, even if the owner clears its data at once.
  const [shownChildren, setShownChildren] = useState(children);
  if (visible && shownChildren !== children) setShownChildren(children);

  const close = () => onRequestClose?.();
  return (
    <OverlayPortal visible={phase !== 'closed'} open={visible} blurBehind={blurBehind} onRequestClose={close}>
      {phase !== 'closed' && Frame && (
        <OverlayBody {...props} {...events} variant={variant} phase={phase} Frame={Frame} close={close}>
          {shownChildren}
        </OverlayBody>
      )}
    </OverlayPortal>
  );
}

interface OverlayBodyProps extends Omit<NimboOverlayProps, 'visible' | 'onRequestClose' | 'draggable'> {
  Frame: ContentFrame;
  variant: OverlayVariant;
  phase: OverlayPhase;
  still: boolean;
  close: () => void;
  onPlaced: () => void;
  onMoved: (seconds: number) => void;
}

function OverlayBody({
  variant,
  phase,
  still,
  close,
  onPlaced,
  onMoved,
  dismissOnScrimPress = true,
  Frame,
  blurBehind = true,
  blurScope = variant === 'dialog' ? 'surface' : 'screen',
  material = variant !== 'panel',
  scrimColor,
  scrimOpacity = 1,
  backdrop,
  surfaceStyle,
  containerStyle,
  'aria-label': label,
  question,
  children,
}: OverlayBodyProps) {
  const look = overlayMaterial({ blurBehind, blurScope, material }, useThemeColors(), useCanBlur());
  const isOpen = isOpenPhase(phase);
  const layer = useRef<ComponentRef<typeof View>>(null);
  const surface = useRef<ComponentRef<typeof View>>(null);
  const asks = isOpen && (question || true);
  useLayoutEffect(() => {
    if (asks) ignoreEarlyPresses(layer.current);
  }, [asks]);
  useEffect(() => (asks ? trapFocus(surface.current) : undefined), [asks]);
  useEffect(() => onTransitionEnd(surface.current, onMoved), [onMoved]);
  // Also set on the inner views, since a `box-none` view's children are touchable even inside a `none` view.
  const touches = isOpen ? styles.passThrough : styles.untouchable;

  return (
    <View ref={layer} style={[styles.fill, touches]}>
      <View style={[styles.fill, dismissOnScrimPress ? touches : styles.untouchable, scrimMotion(variant, phase)]}>
        {look.blursScreen && <BackdropBlur />}
        <View
          aria-hidden
          style={[
            styles.fill,
            { backgroundColor: scrimColor ?? look.scrimColor, opacity: scrimOpacity },
            isOpen && !still && scrimChange,
          ]}
        >
          <Pressable tabIndex={-1} style={styles.fill} onPress={close} />
        </View>
      </View>
      {isOpen && backdrop}
      <View style={[styles.fill, touches, placement[variant], containerStyle]} onLayout={onPlaced}>
        <View
          ref={surface}
          role="dialog"
          aria-modal
          aria-label={label}
          style={[
            variant !== 'raw' && styles.unclipped,
            (material || variant === 'sheet' || variant === 'dialog') && POPUP_SHADOW,
            surfaceStyle,
            look.surface,
            surfaceMotion(variant, phase),
          ]}
        >
          {look.innerTint && (
            <View style={[styles.fill, styles.plate]}>
              <BackdropBlur />
              <View style={[styles.fill, { backgroundColor: look.innerTint }]} />
            </View>
          )}
          {look.sheen && <View style={[styles.fill, styles.plate, { backgroundImage: look.sheen }]} />}
          <Frame onClose={close}>{children}</Frame>
        </View>
      </View>
    </View>
  );
}

const scrimChange = transition(motion.overlayDurations.indicator, { opacity: motion.standardEase });

const placement = StyleSheet.create({
  sheet: { justifyContent: 'flex-end' },
  dialog: { alignItems: 'center', justifyContent: 'center' },
  panel: { flexDirection: 'row', justifyContent: 'flex-end' },
  raw: {},
});

const styles = StyleSheet.create({
  fill: StyleSheet.absoluteFill,
  passThrough: { pointerEvents: 'box-none' },
  untouchable: { pointerEvents: 'none' },
  // Under all content, even elements without a CSS position, such as text fields.
  plate: { pointerEvents: 'none', zIndex: -1 },
  unclipped: { overflow: 'visible' },
});
