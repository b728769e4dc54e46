import type { LibraryRename } from '../items/libraryRowRules';

/** The backend's response to pushed library rows. */
export interface LibraryPushReply {
  renamed?: LibraryRename[];
  /** New ids of the titles in `renamed` whose local row is older than the backend's. */
  staleRewrites?: string[];
  /** Ids of titles that the backend does not accept. */
  refused?: string[];
}

const LIBRARY_PUSH_BATCH = 1000;

export function libraryPushBatches<Row>(rows: readonly Row[], size = LIBRARY_PUSH_BATCH): Row[][] {
  const step = Math.max(1, Math.trunc(size));
  return Array.from({ length: Math.ceil(rows.length / step) }, (_, batch) =>
    rows.slice(batch * step, (batch + 1) * step),
  );
}

export function mergeLibraryPushReplies(
  replies: readonly (LibraryPushReply | null | undefined)[],
): LibraryPushReply | null {
  const present = replies.filter((reply) => reply != null);
  if (present.length === 0) return null;
  const renamed = present.flatMap((reply) => reply.renamed ?? []);
  const staleRewrites = present.flatMap((reply) => reply.staleRewrites ?? []);
  const refused = present.flatMap((reply) => reply.refused ?? []);
  return {
    ...(renamed.length > 0 && { renamed }),
    ...(staleRewrites.length > 0 && { staleRewrites }),
    ...(refused.length > 0 && { refused }),
  };
}
