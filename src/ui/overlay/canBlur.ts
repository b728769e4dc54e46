import { deviceFacts } from '#/platform/device/deviceFacts';

/** Older systems can't copy what lies beneath a view while it moves; glass is drawn nearly solid there. */
export const CAN_BLUR = deviceFacts.platformVersion >= 31;
