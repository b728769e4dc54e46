const RESUME_END_MARGIN_SEC = 5;
const RESUME_ALREADY_THERE_SEC = 3;
const RESUME_GUARD_SLACK_S = 5;

/** Position to resume at. Undefined if that is the very start, or too near the end to leave anything to watch. */
export function resumeTargetForSource(resume: number | undefined, duration: number): number | undefined {
  if (resume === undefined || !Number.isFinite(resume) || resume <= 0) return undefined;
  return duration > 0 && resume >= duration - RESUME_END_MARGIN_SEC ? undefined : resume;
}

export const isAlreadyAtResume = (position: number, target: number): boolean =>
  Math.abs(position - target) < RESUME_ALREADY_THERE_SEC;

/**
 * Blocks saving until the film has reached its resume position. Otherwise its first seconds would overwrite that
 * position.
 */
export const initialResumeGuard = (resume: number | undefined): number | undefined =>
  resume !== undefined && Number.isFinite(resume) && resume > RESUME_GUARD_SLACK_S ? resume : undefined;

export const resumeGuardBlocksSave = (guard: number | undefined, position: number): boolean =>
  guard !== undefined && position < guard - RESUME_GUARD_SLACK_S;

export const resumeGuardAfterProgress = (guard: number | undefined, position: number): number | undefined =>
  resumeGuardBlocksSave(guard, position) ? guard : undefined;
