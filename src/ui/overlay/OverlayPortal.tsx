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
  /** Whether the content is drawn at all. */
  visible: boolean;
  /** False while the content is still drawn on its way out. */
  open?: boolean;
  onRequestClose?: () => void;
  blurBehind?: boolean;
  children: ReactNode;
}

/** Draws its children above the whole app, as one layer of the overlay stack; without a stack, right here. */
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
      // On its way out it has been answered, and the back button means what lies beneath.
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

/** Before paint, so that a text field in an overlay gets its new value in the same step as one on a screen. */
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
    // What changes while it is hidden is nobody's business until it shows again.
    if (!shown && !wasShown.current) return;
    wasShown.current = shown;
    stack.getState().set(id, { content, onRequestClose, blurBehind, shown, open });
  }, [stack, id, content, onRequestClose, blurBehind, shown, open]);

  useLayoutEffect(() => () => stack.getState().remove(id), [stack, id]);
  return null;
}

function LayerInPlace({ onRequestClose, blurBehind, children }: Omit<OverlayPortalProps, 'visible' | 'open'>) {
  // What lay on top when it opened: an overlay that opens later lies above it and is not behind it.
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
