const RESUME_END_MARGIN_SEC = 5;
const RESUME_ALREADY_THERE_SEC = 3;
const RESUME_GUARD_SLACK_S = 5;

/** Where to go on; nothing from the start, or so near the end that nothing would be seen. */
export function resumeTargetForSource(resume: number | undefined, duration: number): number | undefined {
  if (resume === undefined || !Number.isFinite(resume) || resume <= 0) return undefined;
  return duration > 0 && resume >= duration - RESUME_END_MARGIN_SEC ? undefined : resume;
}

export const isAlreadyAtResume = (position: number, target: number): boolean =>
  Math.abs(position - target) < RESUME_ALREADY_THERE_SEC;

/** Until a resumed film has reached its place, the first seconds that it shows must not be saved over that place. */
export const initialResumeGuard = (resume: number | undefined): number | undefined =>
  resume !== undefined && Number.isFinite(resume) && resume > RESUME_GUARD_SLACK_S ? resume : undefined;

export const resumeGuardBlocksSave = (guard: number | undefined, position: number): boolean =>
  guard !== undefined && position < guard - RESUME_GUARD_SLACK_S;

export const resumeGuardAfterProgress = (guard: number | undefined, position: number): number | undefined =>
  resumeGuardBlocksSave(guard, position) ? guard : undefined;
