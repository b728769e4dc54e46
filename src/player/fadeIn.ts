import { css } from 'react-native-reanimated';

const fromNothing = css.keyframes({ from: { opacity: 0 } });

/** For what comes over the picture: it fades in when it is first drawn. */
export const fadeIn = (ms: number) => ({ animationName: fromNothing, animationDuration: ms });
