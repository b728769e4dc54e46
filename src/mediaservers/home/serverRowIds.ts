/** The Home row with what is in progress on all linked servers. */
export const SERVER_CONTINUE_ROW_ID = 'mediaserver:all:continue';

/** "continue" names no row; stored settings may still hold it. */
export const mediaServerHomeRowIds = (entryId: string) => ({
  continue: `mediaserver:${entryId}:continue`,
  movies: `mediaserver:${entryId}:movies`,
  shows: `mediaserver:${entryId}:shows`,
});
