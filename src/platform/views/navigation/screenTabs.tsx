import {
  createNavigatorFactory,
  type DefaultNavigatorOptions,
  type EventMapBase,
  type NavigationProp,
  type ParamListBase,
  type TabActionHelpers,
  type TabNavigationState,
  TabRouter,
  type TabRouterOptions,
  type TypedNavigator,
  useNavigationBuilder,
} from '@react-navigation/native';
import { type ReactNode, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { Scene, type ScreenOptions } from './Scene';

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

/**
 * A tab is mounted when first opened, and stays mounted. The tab bar is rendered before the tabs, so that the keyboard
 * reaches it first. It therefore needs a `zIndex` to appear above them.
 */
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
  // The first tab has no fade of its own, since the whole screen has one.
  const [hasMoved, setMoved] = useState(false);
  if (!opened.includes(focused)) setOpened([...opened, focused]);
  if (!hasMoved && focused !== opened[0]) setMoved(true);

  return render(
    <View style={styles.tabs}>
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

interface TabsBag<Routes extends ParamListBase> {
  ParamList: Routes;
  NavigatorID: string | undefined;
  State: TabNavigationState<Routes>;
  ScreenOptions: ScreenOptions;
  EventMap: EventMapBase;
  NavigationList: { [Name in keyof Routes]: NavigationProp<Routes, Name> & TabActionHelpers<Routes> };
  Navigator: typeof ScreenTabs;
}

export const createScreenTabs = createNavigatorFactory(ScreenTabs) as <
  Routes extends ParamListBase,
>() => TypedNavigator<TabsBag<Routes>>;

const styles = StyleSheet.create({ tabs: { flex: 1 } });
