import { Easing } from 'react-native-reanimated';
import type { BezierCurve } from '#/platform/views/transitions';

export const easingOf = ({ x1, y1, x2, y2 }: BezierCurve) => Easing.bezier(x1, y1, x2, y2);
