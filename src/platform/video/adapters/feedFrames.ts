import { streamIntoBuffer } from '#/platform/transfers/streamChunks';
import { FEED_FRAME, FEED_HEAD_BYTES, type FeedMessage } from '../../../../device/films/wire';

/** Larger chunks would fill the element's buffer well beyond its limit. */
const CHUNK_BYTES = 512 * 1024;

/**
 * Yields the media and messages of a feed in order. Media that arrives together is yielded as one chunk, since each
 * append costs time on the main thread. A chunk is only valid until the next value is requested.
 */
export async function* readFeed({ body }: Response): AsyncGenerator<Uint8Array<ArrayBuffer> | FeedMessage> {
  if (!body) return;
  const head = new Uint8Array(FEED_HEAD_BYTES);
  const decoder = new TextDecoder();
  let headBytes = 0;
  /** Bytes of the current feed frame's body that have not arrived yet. */
  let remaining = 0;
  let message = '';
  for await (const chunk of streamIntoBuffer(body, CHUNK_BYTES)) {
    let mediaFrom = 0;
    let mediaTo = 0;
    const takeMedia = () => {
      const media = chunk.subarray(mediaFrom, mediaTo);
      mediaFrom = mediaTo;
      return media;
    };
    for (let at = 0; at < chunk.length; ) {
      if (remaining === 0) {
        head[headBytes++] = chunk[at++] ?? 0;
        if (headBytes < FEED_HEAD_BYTES) continue;
        remaining = new DataView(head.buffer).getUint32(1);
        headBytes = 0;
        continue;
      }
      const end = Math.min(at + remaining, chunk.length);
      remaining -= end - at;
      if (head[0] === FEED_FRAME.media) {
        chunk.copyWithin(mediaTo, at, end);
        mediaTo += end - at;
      } else {
        if (mediaTo > mediaFrom) yield takeMedia();
        message += decoder.decode(chunk.subarray(at, end), { stream: remaining > 0 });
        if (remaining === 0) {
          yield JSON.parse(message) as FeedMessage;
          message = '';
        }
      }
      at = end;
    }
    if (mediaTo > mediaFrom) yield takeMedia();
  }
}
