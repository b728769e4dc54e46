import { useEffect, useState, useSyncExternalStore } from 'react';
import { type UpdateCheckResult, updateService } from '#/feedback/updates/updateService';

export interface UpdateCheck {
  /** Result of the latest check, even if it was started elsewhere. */
  result: UpdateCheckResult | null;
  isChecking: boolean;
  check(): Promise<UpdateCheckResult>;
}

/** Checks on mount, unless there has been a check since the app started. */
export function useUpdateCheck(): UpdateCheck {
  const result = useSyncExternalStore(updateService.subscribeResults, updateService.getLastResult) ?? null;
  const [isRequesting, setRequesting] = useState(false);
  useEffect(() => {
    if (!updateService.getLastResult()) void updateService.checkShared();
  }, []);
  return {
    result,
    isChecking: isRequesting || !result,
    check() {
      setRequesting(true);
      return updateService.checkShared().finally(() => setRequesting(false));
    },
  };
}
