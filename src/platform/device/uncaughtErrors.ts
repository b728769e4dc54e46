import type { Unsubscribe } from '#/platform/subscription';

/** Told every error that nobody caught, rejected promises included. */
export function onUncaughtError(listener: (error: unknown) => void): Unsubscribe {
  const onError = (event: ErrorEvent) => listener(event.error ?? event.message);
  const onRejection = (event: PromiseRejectionEvent) => listener(event.reason);
  window.addEventListener('error', onError);
  window.addEventListener('unhandledrejection', onRejection);
  return () => {
    window.removeEventListener('error', onError);
    window.removeEventListener('unhandledrejection', onRejection);
  };
}

/** For an error that was caught so late that nothing could be done about it. */
export function reportUncaught(error: unknown): void {
  reportError(error);
}
