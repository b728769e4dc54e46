import type { FailedSources } from './failedSources';

/**
 * Why the sources screen was opened. If undefined, the profile's settings decide whether a source starts automatically.
 */
export type SourcesLaunch =
  /**
   * Resumes the release or watch-party file given in the route's parameters, or else follows the settings. `chosenUrl`
   * tells files with the same name apart.
   */
  | { kind: 'resume'; chosenUrl?: string }
  /** Starts from the beginning, even if a media server has a resume position. Otherwise follows the settings. */
  | { kind: 'startOver' }
  /** Starts the best source regardless of the settings, preferring one like `previousRelease`. */
  | { kind: 'best'; previousRelease?: string }
  /** The player continues with the next episode, in the same release if available. */
  | { kind: 'nextEpisode'; previousRelease?: string }
  /** The user wants to choose, so nothing starts automatically. Dead links are marked. */
  | { kind: 'choose'; deadLinks?: FailedSources }
  /** The source failed in the player, which now searches for the same release again. */
  | { kind: 'findAgain'; failedUrl: string; wasPickedByApp: boolean }
  /** The player asks for the source after the failed ones. */
  | { kind: 'nextSource'; failed: FailedSources };
