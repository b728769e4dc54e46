import { createContext, useContext } from 'react';
import { deviceInfo } from '#/platform/device/deviceInfo';
import { KinzoBackdropBlur } from '#/platform/views/KinzoBackdropBlur';

const BLUR_BEHIND_SIGMA = 12;

/** Older systems can't copy what lies beneath a view while it moves; glass is drawn nearly solid there. */
const CAN_BLUR = deviceInfo.platformVersion >= 31;
const BlurView = CAN_BLUR ? KinzoBackdropBlur : undefined;

/** Native id of the view that blurs in the current layer copy. */
export const BackdropOwnerContext = createContext<string | undefined>(undefined);

/** Whether a blur would show anything here. Above a layer that does not blur itself it has nothing to copy. */
export const useCanBlur = (): boolean => useContext(BackdropOwnerContext) !== undefined && CAN_BLUR;

/** Fills its parent with a live blur of what lies behind the layer, where there is one and the device can. */
export function BackdropBlur() {
  const source = useContext(BackdropOwnerContext);
  return BlurView && source ? <BlurView sourceNativeId={source} sigma={BLUR_BEHIND_SIGMA} /> : null;
}
