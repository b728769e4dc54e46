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
  /** How the screen comes and goes. */
  animation?: 'fade' | 'none';
  backgroundColor?: string;
}

const FADE = { duration: 200, easing: 'cubic-bezier(0.25, 0.7, 0.3, 1)' };

export type SceneDescriptor = Descriptor<ScreenOptions, NavigationProp<ParamListBase>, RouteProp<ParamListBase>>;

interface SceneProps {
  options: ScreenOptions;
  /** The one in use: taps, the keyboard and screen readers reach no other, even while it still fades. */
  isCurrent: boolean;
  /** Out of sight, a screen keeps its state, its size and where it was scrolled to, and costs no drawing. */
  isHidden: boolean;
  /** Fades in when it shows, out when it goes. */
  fade?: 'in' | 'out' | undefined;
  onFaded?: () => void;
  children: ReactNode;
}

/** One screen of a stack or of the tabs. */
export function Scene({ options, isCurrent, isHidden, fade, onFaded, children }: SceneProps) {
  const ref = useRef<ComponentRef<typeof View>>(null);
  const withoutMotion = useReducedMotion() || options.animation === 'none';
  const faded = useEffectEvent(() => onFaded?.());
  const outerCover = use(ScreenVisibilityContext);
  const [visibility] = useState(() => createScreenVisibility(outerCover));

  useLayoutEffect(() => {
    elementOf(ref.current).style.contentVisibility = isHidden ? 'hidden' : 'visible';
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

  // After the screen that covered this one has let go of the focus.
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
    // In a tab out of sight no fade ends, and a film that is left would be heard on.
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

  // Not before the screen itself had the chance to listen.
  useEffect(() => {
    if (fade && withoutMotion) faded();
  }, [fade, withoutMotion]);

  return (
    <View
      ref={ref}
      aria-hidden={!isCurrent}
      // What is skipped still draws its own ground, which would cover every tab before it.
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

/** What had the focus when a screen was covered. */
const lastFocus = new WeakMap<Element, HTMLElement>();

function takeFocus(screen: HTMLElement): void {
  const focused = lastFocus.get(screen);
  lastFocus.delete(screen);
  // A text field would bring up an on-screen keyboard that nobody asked for.
  focusScreen(screen, focused?.matches('input, textarea, [contenteditable=true]') ? undefined : focused);
}

const styles = StyleSheet.create({
  scene: { ...StyleSheet.absoluteFill, overflow: 'hidden' },
  untouchable: { pointerEvents: 'none' },
});
