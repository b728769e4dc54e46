import type { Descriptor, NavigationProp, ParamListBase, RouteProp } from '@react-navigation/native';
import {
  type ComponentRef,
  type ReactNode,
  use,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { StyleSheet, View } from 'react-native';
import { currentAppState, onAppStateChange } from '#/platform/device/appState';
import { useReducedMotion } from '#/platform/device/motion';
import { focusScreen } from '#/platform/input/focus';
import { elementOf } from '../elementOf';
import { createScreenVisibility, ScreenVisibilityContext } from './screenVisibility';

export interface ScreenOptions {
  animation?: 'fade' | 'none';
  backgroundColor?: string;
}

const FADE = { duration: 200, easing: 'cubic-bezier(0.25, 0.7, 0.3, 1)' };

export type SceneDescriptor = Descriptor<ScreenOptions, NavigationProp<ParamListBase>, RouteProp<ParamListBase>>;

interface SceneProps {
  options: ScreenOptions;
  /**
   * Whether this is the active screen. All others ignore taps, the keyboard and screen readers, even during a fade.
   */
  isCurrent: boolean;
  /** A hidden screen keeps its state, size and scroll position, but the browser doesn't render it. */
  isHidden: boolean;
  fade?: 'in' | 'out';
  onFaded?: () => void;
  children: ReactNode;
}

/** A screen of a stack or of the tabs. */
export function Scene({ options, isCurrent, isHidden, fade, onFaded, children }: SceneProps) {
  const ref = useRef<ComponentRef<typeof View>>(null);
  const withoutMotion = useReducedMotion() || options.animation === 'none';
  const faded = useEffectEvent(() => onFaded?.());
  const outerVisibility = use(ScreenVisibilityContext);
  const [visibility] = useState(() => createScreenVisibility(outerVisibility));

  useLayoutEffect(() => {
    const element = elementOf(ref.current);
    // With this attribute, page.css hides the screen and pauses its animations.
    element.toggleAttribute('data-hidden', isHidden);
    visibility.setHidden(isHidden);
  }, [isHidden, visibility]);

  useLayoutEffect(() => {
    if (!isCurrent) return;
    const element = elementOf(ref.current);
    element.inert = false;
    return () => {
      const focused = document.activeElement;
      if (focused instanceof HTMLElement && element.contains(focused)) {
        lastFocus.set(element, focused);
        focused.blur();
      }
      element.inert = true;
    };
  }, [isCurrent]);

  // Not a layout effect, so that the previous screen has released the focus first.
  useEffect(() => {
    if (isCurrent) takeFocus(elementOf(ref.current));
  }, [isCurrent]);

  useLayoutEffect(() => {
    if (!fade || withoutMotion) return;
    const ends = fade === 'in' ? [0, 1] : [1, 0];
    const run = elementOf(ref.current).animate({ opacity: ends }, { ...FADE, fill: 'forwards' });
    run.onfinish = () => {
      if (fade === 'in') run.cancel();
      faded();
    };
    // Ends the fade at once in a hidden browser tab, where the animation never finishes. A closed player would
    // otherwise go on playing.
    const endUnseen = () => {
      if (currentAppState() === 'background') faded();
    };
    const timer = setTimeout(endUnseen);
    const stopListening = onAppStateChange(endUnseen);
    return () => {
      clearTimeout(timer);
      stopListening();
      run.onfinish = null;
      run.cancel();
    };
  }, [fade, withoutMotion]);

  // Not a layout effect, so that the screen's own listeners are registered first.
  useEffect(() => {
    if (fade && withoutMotion) faded();
  }, [fade, withoutMotion]);

  return (
    <View
      ref={ref}
      aria-hidden={!isCurrent}
      // A hidden screen has no background: the browser would still paint it, over the tabs behind.
      style={[
        styles.scene,
        !isHidden && { backgroundColor: options.backgroundColor },
        !isCurrent && styles.untouchable,
      ]}
    >
      <ScreenVisibilityContext value={visibility}>{children}</ScreenVisibilityContext>
    </View>
  );
}

/** The focused element of each screen when it was covered. */
const lastFocus = new WeakMap<Element, HTMLElement>();

function takeFocus(screen: HTMLElement): void {
  const focused = lastFocus.get(screen);
  lastFocus.delete(screen);
  // Focusing a text field would open the on-screen keyboard.
  focusScreen(screen, focused?.matches('input, textarea, [contenteditable=true]') ? undefined : focused);
}

const styles = StyleSheet.create({
  scene: { ...StyleSheet.absoluteFill, overflow: 'hidden' },
  untouchable: { pointerEvents: 'none' },
});
