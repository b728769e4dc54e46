import { useEffect, useState, useSyncExternalStore } from 'react';
import { type UpdateCheckResult, updateService } from '#/feedback/updates/updateService';

export interface UpdateCheck {
  /** Of the latest check, whoever began it. */
  result: UpdateCheckResult | null;
  isChecking: boolean;
  check(): Promise<UpdateCheckResult>;
}

/** Checks by itself only when nothing in this run has. */
export function useUpdateCheck(): UpdateCheck {
  const result = useSyncExternalStore(updateService.subscribeResults, updateService.getLastResult) ?? null;
  const [isAsking, setAsking] = useState(false);
  useEffect(() => {
    if (!updateService.getLastResult()) void updateService.checkShared();
  }, []);
  return {
    result,
    isChecking: isAsking || !result,
    check() {
      setAsking(true);
      return updateService.checkShared().finally(() => setAsking(false));
    },
  };
}
