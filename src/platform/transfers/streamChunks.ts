/** Iterates over a stream's chunks. Leaving the loop cancels the stream. */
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
 * Like `streamChunks`, but reuses one buffer to avoid garbage: each chunk is only valid until the next one is
 * requested. Falls back to new chunks if the browser has no BYOB reader.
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

export async function* streamTextLines(response: Response): AsyncGenerator<string> {
  let rest = '';
  for await (const text of streamChunks(response.body?.pipeThrough(new TextDecoderStream()))) {
    const lines = (rest + text).split('\n');
    rest = lines.pop() ?? '';
    yield* lines;
  }
}

/** Like `streamTextLines`, for lines of JSON. */
export async function* streamJsonLines<Line>(response: Response): AsyncGenerator<Line> {
  for await (const line of streamTextLines(response)) yield JSON.parse(line);
}
