import {
  createContext,
  type ReactNode,
  useContext,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { StyleSheet, View } from 'react-native';
import { onBackPress } from '#/platform/input/back';
import { BackdropOwnerContext } from './BackdropBlur';
import { addOpenOverlay } from './openOverlays';
import { backdropSourceOnTop, type OverlayContent, type OverlayStack } from './overlayStack';

export const OverlayStackContext = createContext<OverlayStack | null>(null);

interface OverlayPortalProps {
  /** Whether the content is rendered. Stays true during the closing animation. */
  visible: boolean;
  /** False during the closing animation. */
  open?: boolean;
  onRequestClose?: () => void;
  blurBehind?: boolean;
  children: ReactNode;
}

/**
 * Renders its children above the whole app, as a layer of the overlay stack. Without a stack, renders them in place.
 */
export function OverlayPortal({
  visible,
  open = visible,
  onRequestClose,
  blurBehind = true,
  children,
}: OverlayPortalProps) {
  const stack = useContext(OverlayStackContext);
  useLayoutEffect(() => (visible ? addOpenOverlay() : undefined), [visible]);
  if (!stack) {
    return visible ? (
      // During the closing animation, the back button belongs to the layer beneath.
      <LayerInPlace onRequestClose={open ? onRequestClose : undefined} blurBehind={blurBehind}>
        {children}
      </LayerInPlace>
    ) : null;
  }
  return (
    <StackedLayer
      stack={stack}
      content={children}
      onRequestClose={visible ? onRequestClose : undefined}
      blurBehind={blurBehind}
      shown={visible}
      open={open}
    />
  );
}

let lastPortalId = 0;
const nextPortalId = () => ++lastPortalId;

/** Updates the stack before paint, so that overlay content, such as a text field, doesn't lag a frame behind. */
function StackedLayer({
  stack,
  content,
  onRequestClose,
  blurBehind,
  shown,
  open,
}: OverlayContent & { stack: OverlayStack }) {
  const [id] = useState(nextPortalId);
  const wasShown = useRef(false);

  useLayoutEffect(() => {
    // Changes while hidden aren't published.
    if (!shown && !wasShown.current) return;
    wasShown.current = shown;
    stack.getState().set(id, { content, onRequestClose, blurBehind, shown, open });
  }, [stack, id, content, onRequestClose, blurBehind, shown, open]);

  useLayoutEffect(() => () => stack.getState().remove(id), [stack, id]);
  return null;
}

function LayerInPlace({ onRequestClose, blurBehind, children }: Omit<OverlayPortalProps, 'visible' | 'open'>) {
  // The view to blur. Chosen at mount, since overlays that open later lie above this one.
  const [source] = useState(backdropSourceOnTop);
  const isClosable = onRequestClose !== undefined;
  const close = useEffectEvent(() => {
    onRequestClose?.();
    return true;
  });
  useEffect(() => (isClosable ? onBackPress(() => close()) : undefined), [isClosable]);

  return (
    <View style={styles.layer}>
      <BackdropOwnerContext value={blurBehind ? source : undefined}>{children}</BackdropOwnerContext>
    </View>
  );
}

const styles = StyleSheet.create({
  layer: { ...StyleSheet.absoluteFill, pointerEvents: 'box-none' },
});
