import { CommonActions, useFocusEffect, useNavigation } from '@react-navigation/native';
import { useCallback, useEffect, useEffectEvent, useRef } from 'react';
import { onBackPress } from '#/platform/input/back';
import { showSystemToast } from '#/platform/toast';
import { closeTopOverlay, hasOpenOverlay } from '#/ui/overlay/overlayStack';
import { chainRoutesToDrop } from './browseChain';
import { type RootNavigation, type TabRoute, useRootNavigation } from './routes';
import { decideTopLevelBack, EXIT_CONFIRM_MESSAGE, HOME_TAB } from './topLevelBackPolicy';

/** Asked for every press of the back button while the screen is the one in use; `true` means that it is dealt with. */
function useFocusedBack(onBack: () => boolean, onBlur?: () => void): void {
  const answer = useEffectEvent(onBack);
  const blur = useEffectEvent(() => onBlur?.());
  useFocusEffect(
    // The navigator listens anew for every new function.
    useCallback(() => {
      const end = onBackPress(() => answer());
      return () => {
        end();
        blur();
      };
    }, []),
  );
}

/** A step of a screen's own, such as a search that can be cleared. */
interface InnerStep {
  has(): boolean;
  run(): void;
}

/** For the screens of the five tabs. */
export function useTopLevelBack(tab: TabRoute, innerStep?: InnerStep): void {
  const navigation = useNavigation<{ navigate(tab: string): void }>();
  const root = useRootNavigation();
  const armedAt = useRef<number | null>(null);

  const onBack = () => {
    const decision = decideTopLevelBack({
      overlayOpen: hasOpenOverlay(),
      hasInnerStep: innerStep?.has() ?? false,
      tab,
      rootCanGoBack: tab === HOME_TAB && root.canGoBack(),
      armedAt: armedAt.current,
      now: Date.now(),
    });
    armedAt.current = decision.armedAt;
    switch (decision.action) {
      case 'closeOverlay':
        return closeTopOverlay();
      case 'innerStep':
        innerStep?.run();
        return true;
      case 'goHome':
        navigation.navigate(HOME_TAB);
        return true;
      case 'armExit':
        showSystemToast(EXIT_CONFIRM_MESSAGE);
        return true;
      default:
        return false;
    }
  };
  useFocusedBack(onBack, () => {
    armedAt.current = null;
  });
}

/** For screens that lie over the tabs. */
export function useHardwareBackGoBack(innerStep?: InnerStep): void {
  const navigation = useRootNavigation();
  useFocusedBack(() => {
    if (closeTopOverlay()) return true;
    if (innerStep?.has()) {
      innerStep.run();
      return true;
    }
    if (!navigation.canGoBack()) return false;
    navigation.goBack();
    return true;
  });
}

/** For screens that lead from one to the next without an end. */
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
