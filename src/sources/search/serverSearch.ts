import { createLatestRun } from '#/core/latestRun';
import type { findServerSources } from '#/mediaservers/play/serverSources';
import type { ServerStreamOption } from '#/mediaservers/play/streamOptions';
import type { StreamsRouteParams } from '#/ui/navigation/routes';
import { titleIdentity } from '../streamsRoute';

export interface ServerSearchState {
  serverOptions: readonly ServerStreamOption[];
  /** True after six seconds at the latest, so that a slow server doesn't hold up playback. */
  serverSearchDone: boolean;
  /** Whether a server may still respond. */
  serversPending: boolean;
  /** Why a server that has the title can't play it. */
  serverProblem: string | null;
}

export const NO_SERVER_SEARCH: ServerSearchState = {
  serverOptions: [],
  serverSearchDone: false,
  serversPending: true,
  serverProblem: null,
};

/** Searches the user's media servers for a title, in parallel to the add-ons. */
export function createServerSearch(
  find: typeof findServerSources,
  onChange: (patch: Partial<ServerSearchState>) => void,
) {
  const runs = createLatestRun();

  /** With `keepsOptions`, the listed options stay until there are new ones, or all servers have responded again. */
  async function start(params: StreamsRouteParams, audioLanguage: string, keepsOptions: boolean): Promise<void> {
    const isCurrent = runs.begin();
    const identity = titleIdentity(params);
    const type = params.type === 'series' ? 'series' : 'movie';
    const canAsk = /^tt\d+$/.test(identity.imdbId) && !params.untracked && (type === 'movie' || 'episode' in identity);
    if (!keepsOptions) onChange({ ...NO_SERVER_SEARCH, serverSearchDone: !canAsk });
    onChange({ serversPending: canAsk });
    if (!canAsk) return;

    let listed: readonly ServerStreamOption[] = [];
    const add = (options: ServerStreamOption[]) => {
      listed = [...listed, ...options.filter(({ url }) => !listed.some((other) => other.url === url))];
      if (isCurrent() && !keepsOptions) onChange({ serverOptions: listed, serverSearchDone: true });
    };
    let serverProblem: string | null = null;
    const onProblem = (problem: string) => {
      serverProblem = problem;
      if (isCurrent() && !keepsOptions) onChange({ serverProblem });
    };
    const onEnd = () => isCurrent() && onChange({ serverOptions: listed, serverProblem, serversPending: false });
    add(await find({ ...identity, type, title: params.title, audioLanguage }, add, onProblem, onEnd));
    if (isCurrent() && keepsOptions) {
      onChange({ serverSearchDone: true, ...(listed.length > 0 && { serverOptions: listed, serverProblem }) });
    }
  }

  return { start, stop: runs.end };
}
