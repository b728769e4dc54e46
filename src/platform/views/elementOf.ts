/** In the browser, the ref of a view is its DOM element. */
export const elementOf = (view: unknown) => view as HTMLElement;
