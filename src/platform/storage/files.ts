import { askDevice, deviceAddress } from '#/platform/launch';
import { untilResponse } from '#/platform/untilResponse';

/** Fails only when the companion does not answer. */
async function send(operation: string, request: object) {
  const { response, done } = await askDevice(`/downloads/files/${operation}`, { body: JSON.stringify(request) });
  return { isDone: response.ok, answer: await response.json().finally(done) };
}

function answerOf<Result>({ isDone, answer: response }: Awaited<ReturnType<typeof send>>): Result {
  if (!isDone) throw new Error(response.message);
  return response;
}

const ask = async <Result>(operation: string, request: object = {}): Promise<Result> =>
  answerOf(await send(operation, request));

/** Files in the folder of downloads. Every operation takes a plain path or a "file://" address, and may fail. */
export const deviceFiles = {
  exists: (path: string) => ask<boolean>('exists', { path }),
  /** Whether it takes up space, be it whole or only begun. */
  isLeft: (path: string) => ask<boolean>('isLeft', { path }),
  /** With its parents; nothing happens when it is there. */
  makeFolder: (path: string) => ask<void>('makeFolder', { path }),
  writeText: (path: string, text: string) => ask<void>('write', { path, text }),
  /** Waits for a companion that is away: what it leaves behind takes up space, and is listed nowhere. */
  delete: async (path: string): Promise<void> => answerOf(await untilResponse(() => send('delete', { path }))),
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
