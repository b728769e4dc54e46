import { createContext, useContext } from 'react';
import { deviceInfo } from '#/platform/device/deviceInfo';
import { KinzoBackdropBlur } from '#/platform/views/KinzoBackdropBlur';

const BLUR_BEHIND_SIGMA = 12;

/** Older systems can't blur a moving background, so frosted glass is nearly opaque there. */
const CAN_BLUR = deviceInfo.platformVersion >= 31;
const BlurView = CAN_BLUR ? KinzoBackdropBlur : undefined;

/** Native id of the view that is blurred behind the current layer. */
export const BackdropOwnerContext = createContext<string | undefined>(undefined);

/** Whether `BackdropBlur` draws a blur here. It can't on older systems, or above an open overlay that has no blur. */
export const useCanBlur = (): boolean => useContext(BackdropOwnerContext) !== undefined && CAN_BLUR;

/** Fills its parent with a live blur of the content behind the layer, if possible. */
export function BackdropBlur() {
  const source = useContext(BackdropOwnerContext);
  return BlurView && source ? <BlurView sourceNativeId={source} sigma={BLUR_BEHIND_SIGMA} /> : null;
}
