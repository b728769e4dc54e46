/** In the page every view is an element. */
export const elementOf = (view: unknown) => view as HTMLElement;
