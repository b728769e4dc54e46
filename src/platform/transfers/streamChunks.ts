/** Reads a stream at the caller's pace; leaving the loop gives the stream up. */
export async function* streamChunks<Chunk>(stream: ReadableStream<Chunk> | null | undefined): AsyncGenerator<Chunk> {
  const reader = stream?.getReader();
  try {
    while (reader) {
      const { done, value } = await reader.read();
      if (done) return;
      yield value;
    }
  } finally {
    reader?.cancel().catch(() => {});
  }
}

/**
 * Reads a long stream into one buffer over and over, which leaves no garbage: a chunk is gone once the next is asked
 * for. Where the browser can't do that, each chunk is a new one.
 */
export async function* streamIntoBuffer(
  stream: ReadableStream<Uint8Array<ArrayBuffer>>,
  size: number,
): AsyncGenerator<Uint8Array<ArrayBuffer>> {
  let reader: ReadableStreamBYOBReader;
  try {
    reader = stream.getReader({ mode: 'byob' });
  } catch {
    return yield* streamChunks(stream);
  }
  try {
    for (let buffer = new ArrayBuffer(size); ; ) {
      const { done, value } = await reader.read(new Uint8Array(buffer));
      if (done) return;
      buffer = value.buffer;
      yield value;
    }
  } finally {
    reader.cancel().catch(() => {});
  }
}

/** The lines of an answer as they come. */
export async function* streamTextLines(response: Response): AsyncGenerator<string> {
  let rest = '';
  for await (const text of streamChunks(response.body?.pipeThrough(new TextDecoderStream()))) {
    const lines = (rest + text).split('\n');
    rest = lines.pop() ?? '';
    yield* lines;
  }
}

/** The lines of an answer as they come, each one JSON. */
export async function* streamLines<Line>(response: Response): AsyncGenerator<Line> {
  for await (const line of streamTextLines(response)) yield JSON.parse(line);
}
