export interface LoadingProgress {
  completed: number;
  total: number;
}

export interface ResolvedLoadingProgress extends LoadingProgress {
  fraction: number;
}

/** Null without a valid count. The indicators then show indeterminate progress. */
export function resolveLoadingProgress(progress: LoadingProgress | null | undefined): ResolvedLoadingProgress | null {
  if (!progress) return null;
  const { total } = progress;
  if (!Number.isFinite(progress.completed) || !Number.isFinite(total)) return null;
  if (total <= 0 || progress.completed < 0) return null;
  const completed = Math.min(progress.completed, total);
  return { completed, total, fraction: completed / total };
}
