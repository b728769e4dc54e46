import type { FailedSources } from './failedSources';

/** What the sources screen is opened for. Without one the profile's settings decide whether a source starts by itself. */
export type SourcesLaunch =
  /**
   * To go on: with the release or the party's file that the parameters name, or else as the settings say. An address that
   * was chosen a moment ago tells one file from others of that name.
   */
  | { kind: 'resume'; chosenUrl?: string }
  /** The best source starts, whatever the settings say. One that is like the release of the episode before is the best. */
  | { kind: 'best'; previousRelease?: string }
  /** The player goes on to the next episode, with the same release where that has it. */
  | { kind: 'nextEpisode'; previousRelease?: string }
  /** The viewer wants to choose, and nothing starts by itself. The rows of dead links are marked. */
  | { kind: 'choose'; deadLinks?: FailedSources }
  /** The source has just failed in the player, and the same release is looked for again. */
  | { kind: 'findAgain'; failedUrl: string; wasPickedByApp: boolean }
  /** The player asks for the source after these. */
  | { kind: 'nextSource'; failed: FailedSources };
