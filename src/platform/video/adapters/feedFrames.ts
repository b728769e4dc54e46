import { streamIntoBuffer } from '#/platform/transfers/streamChunks';
import { FEED_FRAME, FEED_HEAD_BYTES, type FeedMessage } from '../../../../device/films/wire';

/** A larger piece would fill the element's buffer well beyond its limit. */
const CHUNK_BYTES = 512 * 1024;

/**
 * The media and the messages of a feed, in their order; a piece of media is gone once the next part is asked for.
 * Each piece costs the logic thread an append, so frames that came together are joined within their chunk.
 */
export async function* readFeed({ body }: Response): AsyncGenerator<Uint8Array<ArrayBuffer> | FeedMessage> {
  if (!body) return;
  const head = new Uint8Array(FEED_HEAD_BYTES);
  const decoder = new TextDecoder();
  let headBytes = 0;
  /** What is still to come of the present frame's body. */
  let due = 0;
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
      if (due === 0) {
        head[headBytes++] = chunk[at++] ?? 0;
        if (headBytes < FEED_HEAD_BYTES) continue;
        due = new DataView(head.buffer).getUint32(1);
        headBytes = 0;
        continue;
      }
      const end = Math.min(at + due, chunk.length);
      due -= end - at;
      if (head[0] === FEED_FRAME.media) {
        chunk.copyWithin(mediaTo, at, end);
        mediaTo += end - at;
      } else {
        if (mediaTo > mediaFrom) yield takeMedia();
        message += decoder.decode(chunk.subarray(at, end), { stream: due > 0 });
        if (due === 0) {
          yield JSON.parse(message) as FeedMessage;
          message = '';
        }
      }
      at = end;
    }
    if (mediaTo > mediaFrom) yield takeMedia();
  }
}
