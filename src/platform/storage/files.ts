import { companionUrl, fetchCompanion } from '#/platform/launch';
import { untilResponse } from '#/platform/untilResponse';

/** Rejects only if the companion can't be reached. */
async function send(operation: string, request: object) {
  const { response, done } = await fetchCompanion(`/downloads/files/${operation}`, { body: JSON.stringify(request) });
  return { ok: response.ok, body: await response.json().finally(done) };
}

function resultOf<Result>({ ok, body }: Awaited<ReturnType<typeof send>>): Result {
  if (!ok) throw new Error(body.message);
  return body;
}

const ask = async <Result>(operation: string, request: object = {}): Promise<Result> =>
  resultOf(await send(operation, request));

/** Files in the downloads folder. Every operation takes a path or a "file://" URL, and may reject. */
export const deviceFiles = {
  exists: (path: string) => ask<boolean>('exists', { path }),
  /** Whether the file or its partial download exists. */
  isLeft: (path: string) => ask<boolean>('isLeft', { path }),
  /** Also creates missing parent folders. Does nothing if the folder exists. */
  makeFolder: (path: string) => ask<void>('makeFolder', { path }),
  writeText: (path: string, text: string) => ask<void>('write', { path, text }),
  /** Retries until the companion can be reached, since nothing else would ever find and delete the file. */
  delete: async (path: string): Promise<void> => resultOf(await untilResponse(() => send('delete', { path }))),
  /** Downloads `url` to `path` and returns the HTTP status. The body is written whatever the status is. */
  fetch: (url: string, path: string) => ask<number>('fetch', { url, path }),
  /** Free disk space in bytes. */
  freeSpace: () => ask<number>('free'),
};

/** The URL from which the page can load a picture: it can't load "file://" URLs. */
export function pictureUrl(uri: string): string {
  if (!uri.startsWith('file://')) return uri;
  const path = uri.slice('file://'.length).split('/').map(encodeURIComponent).join('/');
  return companionUrl(`/downloads/files${path}`);
}
