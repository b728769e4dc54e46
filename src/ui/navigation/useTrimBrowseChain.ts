import { CommonActions, useNavigation } from '@react-navigation/native';
import { useEffect } from 'react';
import { chainRoutesToDrop } from './browseChain';
import type { RootNavigation } from './routes';

/** Whenever a screen has opened, drops the oldest pages of a long chain of title and person pages from the stack. */
export function useTrimBrowseChain(): void {
  const navigation = useNavigation<RootNavigation>();
  useEffect(
    () =>
      navigation.addListener('transitionEnd', ({ data }) => {
        if (data.closing) return;
        const state = navigation.getState();
        const dropped = chainRoutesToDrop(state.routes);
        if (dropped.length === 0) return;
        const routes = state.routes.filter((route) => !dropped.includes(route.key));
        navigation.dispatch(CommonActions.reset({ ...state, routes, index: routes.length - 1 }));
      }),
    [navigation],
  );
}
