import { askDevice, deviceAddress } from '#/platform/launch';

async function ask<Answer>(operation: string, request: object = {}): Promise<Answer> {
  const { response, done } = await askDevice(`/downloads/files/${operation}`, { body: JSON.stringify(request) });
  const answer = await response.json().finally(done);
  if (!response.ok) throw new Error(answer.message);
  return answer;
}

/** Files in the folder of downloads. Every operation takes a plain path or a "file://" address, and may fail. */
export const deviceFiles = {
  exists: (path: string) => ask<boolean>('exists', { path }),
  /** With its parents; nothing happens when it is there. */
  makeFolder: (path: string) => ask<void>('makeFolder', { path }),
  writeText: (path: string, text: string) => ask<void>('write', { path, text }),
  delete: (path: string) => ask<void>('delete', { path }),
  /** Fetches an address into a file, whatever the answer's status, which it tells. */
  fetch: (url: string, path: string) => ask<number>('fetch', { url, path }),
  /** Bytes that the user may still store. */
  freeSpace: () => ask<number>('free'),
};

/** Where a picture can be loaded from: a file's own address means nothing to a page. */
export function pictureAddress(uri: string): string {
  if (!uri.startsWith('file://')) return uri;
  const path = uri.slice('file://'.length).split('/').map(encodeURIComponent).join('/');
  return deviceAddress(`/downloads/files${path}`);
}
