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
