/** Hashes of Kinzo's replies, by report id. */
export type ReplyHashes = Record<string, string>;

/** 32-bit FNV-1a over code units. An edited reply gets a new hash, and so counts as new. */
export function noteHash(text: string): string {
  const note = text.trim();
  let hash = 2166136261;
  for (let at = 0; at < note.length; at++) hash = Math.imul(hash ^ note.charCodeAt(at), 16777619);
  return (hash >>> 0).toString(16).padStart(8, '0');
}

export function unseenReplyHashes(
  items: readonly { id: string; ownerNote?: string | null }[],
  seen: ReplyHashes = {},
): ReplyHashes {
  const replies = items.flatMap(({ id, ownerNote }) => (ownerNote?.trim() ? [[id, noteHash(ownerNote)] as const] : []));
  return Object.fromEntries(replies.filter(([id, hash]) => seen[id] !== hash));
}

export const unseenReplyCount = (pending: ReplyHashes, seen: ReplyHashes) =>
  Object.entries(pending).filter(([id, hash]) => seen[id] !== hash).length;
