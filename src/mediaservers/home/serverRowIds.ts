/** Home row of the titles in progress on all linked servers. */
export const SERVER_CONTINUE_ROW_ID = 'mediaserver:all:continue';

/** `continue` is no longer used as a row, but may be in stored settings. */
export const mediaServerHomeRowIds = (entryId: string) => ({
  continue: `mediaserver:${entryId}:continue`,
  movies: `mediaserver:${entryId}:movies`,
  shows: `mediaserver:${entryId}:shows`,
});
