const MAX_STACK_FRAMES = 12;
export const MAX_STACK_CHARS = 4000;
const MAX_FRAME_CHARS = 160;

/** Reads frames written as "at name (location)" or "name@location". */
function readFrame(line: string): string | undefined {
  const frame = /^at\s+(.+)$/.exec(line)?.[1];
  if (frame) return frame;
  const [, name, location] = /^([^\s(@]*)@(\S.*)$/.exec(line) ?? [];
  return location === undefined ? undefined : `${name || '<anonymous>'} (${location})`;
}

/** Removes directories and hosts from file names. */
function withoutDirectories(frame: string): string {
  return frame
    .replace(/[a-z][a-z\d+.-]*:\/\/[^\s)]*\//gi, '')
    .replace(/[a-z]:\\(?:[^\\\s()]+\\)*/gi, '')
    .replace(/(^|[\s(])\/(?:[^/\s()]+\/)*/g, '$1');
}

export function compactStack(errorOrStack: unknown, maxFrames = MAX_STACK_FRAMES): string | undefined {
  try {
    const stack = typeof errorOrStack === 'string' ? errorOrStack : (errorOrStack as Error | undefined)?.stack;
    if (typeof stack !== 'string') return undefined;
    const frames: string[] = [];
    for (const line of stack.split('\n')) {
      if (frames.length >= maxFrames) break;
      const frame = readFrame(line.trim());
      if (frame) frames.push(withoutDirectories(frame).slice(0, MAX_FRAME_CHARS));
    }
    return frames.join('\n').slice(0, MAX_STACK_CHARS) || undefined;
  } catch {
    // Anything can be thrown, even a value whose `stack` can't be read.
    return undefined;
  }
}
