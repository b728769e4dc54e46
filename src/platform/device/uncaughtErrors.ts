import type { Unsubscribe } from '#/platform/subscription';

/** Calls `listener` with every uncaught error and unhandled promise rejection. */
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

/** Reports an error that was caught, but could not be handled. */
export function reportUncaught(error: unknown): void {
  reportError(error);
}
