import {
  createNavigatorFactory,
  type DefaultNavigatorOptions,
  type Descriptor,
  type EventMapBase,
  type NavigationProp,
  type ParamListBase,
  type RouteProp,
  type StackActionHelpers,
  type StackNavigationState,
  StackRouter,
  type StackRouterOptions,
  type TabActionHelpers,
  type TabNavigationState,
  TabRouter,
  type TabRouterOptions,
  type TypedNavigator,
  useNavigationBuilder,
} from '@react-navigation/native';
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
import { useReducedMotion } from '#/platform/device/motion';
import { focusScreen } from '#/platform/input/focus';
import { elementOf } from './elementOf';
import { createSceneCover, SceneCoverContext } from './sceneCover';

export interface ScreenOptions {
  /** How the screen comes and goes. */
  animation?: 'fade' | 'none';
  backgroundColor?: string;
}

export type ScreenStackEvents = {
  /** The screen has come, or is back; `closing` when another one now covers it. */
  transitionEnd: { data: { closing: boolean } };
};

const FADE = { duration: 200, easing: 'cubic-bezier(0.25, 0.7, 0.3, 1)' };

type SceneDescriptor = Descriptor<ScreenOptions, NavigationProp<ParamListBase>, RouteProp<ParamListBase>>;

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

function Scene({ options, isCurrent, isHidden, fade, onFaded, children }: SceneProps) {
  const ref = useRef<ComponentRef<typeof View>>(null);
  const withoutMotion = useReducedMotion() || options.animation === 'none';
  const faded = useEffectEvent(() => onFaded?.());
  const outerCover = use(SceneCoverContext);
  const [cover] = useState(() => createSceneCover(outerCover));

  useLayoutEffect(() => {
    elementOf(ref.current).style.contentVisibility = isHidden ? 'hidden' : 'visible';
    cover.setHidden(isHidden);
  }, [isHidden, cover]);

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
    return () => {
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
      <SceneCoverContext value={cover}>{children}</SceneCoverContext>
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

type StackState = StackNavigationState<ParamListBase>;

/** The screen that another one takes the place of, drawn until that has happened. */
interface Change {
  kind: 'opening' | 'closing';
  from: { key: string; descriptor: SceneDescriptor };
}

interface StackViewProps {
  state: StackState;
  descriptors: Record<string, SceneDescriptor>;
  onShown(routeKey: string, coveredKey: string): void;
}

/** Draws the top of the stack: a new screen fades in over the last one, a closed one fades out over what is beneath. */
function StackView({ state, descriptors, onShown }: StackViewProps) {
  const top = state.routes[state.index]!.key;
  const [last, setLast] = useState({ state, descriptors });
  const [change, setChange] = useState<Change | null>(null);

  if (last.state !== state || last.descriptors !== descriptors) {
    setLast({ state, descriptors });
    const lastTop = last.state.routes[last.state.index]!.key;
    if (lastTop !== top) {
      const wasBeneath = last.state.routes.some((route) => route.key === top);
      const from = { key: lastTop, descriptor: last.descriptors[lastTop]! };
      setChange({ kind: wasBeneath ? 'closing' : 'opening', from });
    }
  }

  const scenes = state.routes.map(({ key }) => ({ key, descriptor: descriptors[key]! }));
  const isLeaving = change !== null && !scenes.some(({ key }) => key === change.from.key);
  if (isLeaving) {
    const place = scenes.findIndex(({ key }) => key === top);
    scenes.splice(change.kind === 'closing' ? place + 1 : place, 0, change.from);
  }

  const end = () => {
    setChange(null);
    onShown(top, change?.from.key ?? '');
  };

  return (
    <View style={styles.stack}>
      {scenes.map(({ key, descriptor }) => {
        const isFrom = key === change?.from.key;
        const fade =
          change?.kind === 'opening' && key === top ? 'in' : change?.kind === 'closing' && isFrom ? 'out' : undefined;
        return (
          <Scene
            key={key}
            options={descriptor.options}
            isCurrent={key === top}
            isHidden={key !== top && !isFrom}
            fade={fade}
            onFaded={end}
          >
            {descriptor.render()}
          </Scene>
        );
      })}
    </View>
  );
}

type StackProps = DefaultNavigatorOptions<
  ParamListBase,
  string | undefined,
  StackState,
  ScreenOptions,
  ScreenStackEvents,
  NavigationProp<ParamListBase>
> &
  StackRouterOptions;

function ScreenStack(props: StackProps) {
  const { state, descriptors, navigation, render } = useNavigationBuilder<
    StackState,
    StackRouterOptions,
    StackActionHelpers<ParamListBase>,
    ScreenOptions,
    ScreenStackEvents
  >(StackRouter, props);
  const onShown = (shown: string, covered: string) => {
    navigation.emit({ type: 'transitionEnd', data: { closing: true }, target: covered });
    navigation.emit({ type: 'transitionEnd', data: { closing: false }, target: shown });
  };
  return render(<StackView state={state} descriptors={descriptors} onShown={onShown} />);
}

type TabState = TabNavigationState<ParamListBase>;

export interface TabBarProps {
  state: { index: number; routes: readonly { key: string; name: string }[] };
  navigation: {
    emit(event: { type: string; target: string; canPreventDefault?: true }): { defaultPrevented?: boolean };
    navigate(name: string): void;
  };
}

type TabsProps = DefaultNavigatorOptions<
  ParamListBase,
  string | undefined,
  TabState,
  ScreenOptions,
  EventMapBase,
  NavigationProp<ParamListBase>
> &
  TabRouterOptions & { tabBar(props: TabBarProps): ReactNode };

/** Each tab is made when it is first opened and stays. The bar comes before them for the keyboard, and lifts itself above them. */
function ScreenTabs({ tabBar, ...props }: TabsProps) {
  const { state, descriptors, navigation, render } = useNavigationBuilder<
    TabState,
    TabRouterOptions,
    TabActionHelpers<ParamListBase>,
    ScreenOptions,
    EventMapBase
  >(TabRouter, props);
  const focused = state.routes[state.index]!.key;
  const [opened, setOpened] = useState([focused]);
  // The first tab comes with the whole screen.
  const [hasMoved, setMoved] = useState(false);
  if (!opened.includes(focused)) setOpened([...opened, focused]);
  if (!hasMoved && focused !== opened[0]) setMoved(true);

  return render(
    <View style={styles.stack}>
      {tabBar({ state, navigation: navigation as TabBarProps['navigation'] })}
      {state.routes
        .filter(({ key }) => key === focused || opened.includes(key))
        .map(({ key }) => {
          const { options, render: renderScreen } = descriptors[key]!;
          const isFocused = key === focused;
          return (
            <Scene
              key={key}
              options={options}
              isCurrent={isFocused}
              isHidden={!isFocused}
              fade={isFocused && hasMoved ? 'in' : undefined}
            >
              {renderScreen()}
            </Scene>
          );
        })}
    </View>,
  );
}

interface StackBag<Routes extends ParamListBase> {
  ParamList: Routes;
  NavigatorID: string | undefined;
  State: StackNavigationState<Routes>;
  ScreenOptions: ScreenOptions;
  EventMap: ScreenStackEvents;
  NavigationList: { [Name in keyof Routes]: NavigationProp<Routes, Name> & StackActionHelpers<Routes> };
  Navigator: typeof ScreenStack;
}

interface TabsBag<Routes extends ParamListBase> {
  ParamList: Routes;
  NavigatorID: string | undefined;
  State: TabNavigationState<Routes>;
  ScreenOptions: ScreenOptions;
  EventMap: EventMapBase;
  NavigationList: { [Name in keyof Routes]: NavigationProp<Routes, Name> & TabActionHelpers<Routes> };
  Navigator: typeof ScreenTabs;
}

/** A stack of full screens. */
export const createScreenStack = createNavigatorFactory(ScreenStack) as <
  Routes extends ParamListBase,
>() => TypedNavigator<StackBag<Routes>>;

/** Screens side by side, one of them shown. */
export const createScreenTabs = createNavigatorFactory(ScreenTabs) as <
  Routes extends ParamListBase,
>() => TypedNavigator<TabsBag<Routes>>;

const styles = StyleSheet.create({
  stack: { flex: 1 },
  scene: { ...StyleSheet.absoluteFill, overflow: 'hidden' },
  untouchable: { pointerEvents: 'none' },
});
