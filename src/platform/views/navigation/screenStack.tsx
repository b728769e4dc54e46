import {
  createNavigatorFactory,
  type DefaultNavigatorOptions,
  type NavigationProp,
  type ParamListBase,
  type StackActionHelpers,
  type StackNavigationState,
  StackRouter,
  type StackRouterOptions,
  type TypedNavigator,
  useNavigationBuilder,
} from '@react-navigation/native';
import { useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { Scene, type SceneDescriptor, type ScreenOptions } from './Scene';

type ScreenStackEvents = {
  /** Sent to the screen now on top, and with `closing` to the one that it has replaced. */
  transitionEnd: { data: { closing: boolean } };
};

type StackState = StackNavigationState<ParamListBase>;

/** A running transition. `from` is the previous top screen, which is rendered until the transition ends. */
interface Change {
  kind: 'opening' | 'closing';
  from: { key: string; descriptor: SceneDescriptor };
}

interface StackViewProps {
  state: StackState;
  descriptors: Record<string, SceneDescriptor>;
  onShown(routeKey: string, coveredKey: string): void;
}

/**
 * Renders the stack: a new screen fades in over the previous one, and a closed one fades out over the one behind it.
 */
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
    const index = scenes.findIndex(({ key }) => key === top);
    scenes.splice(change.kind === 'closing' ? index + 1 : index, 0, change.from);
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

interface StackBag<Routes extends ParamListBase> {
  ParamList: Routes;
  NavigatorID: string | undefined;
  State: StackNavigationState<Routes>;
  ScreenOptions: ScreenOptions;
  EventMap: ScreenStackEvents;
  NavigationList: { [Name in keyof Routes]: NavigationProp<Routes, Name> & StackActionHelpers<Routes> };
  Navigator: typeof ScreenStack;
}

export const createScreenStack = createNavigatorFactory(ScreenStack) as <
  Routes extends ParamListBase,
>() => TypedNavigator<StackBag<Routes>>;

const styles = StyleSheet.create({ stack: { flex: 1 } });
