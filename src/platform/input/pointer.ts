const query = typeof matchMedia === 'undefined' ? null : matchMedia('(hover: hover) and (pointer: fine)');

/** A mouse or a trackpad is there: what a finger would pull or swipe needs a button. */
export const hasFinePointer = (): boolean => query?.matches ?? false;
