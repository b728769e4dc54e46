import { type ComponentType, type ReactNode, useEffect, useState } from 'react';

export type ContentFrame = ComponentType<{ onClose: () => void; children: ReactNode }>;

const Fixed: ContentFrame = ({ children }) => children;

let loaded: ContentFrame | null = null;

async function load(): Promise<ContentFrame> {
  // Without its code a sheet still opens, and closes by back or a press beside it.
  const code = await import('./DragToClose').catch(() => null);
  loaded = code?.DragToClose ?? null;
  return loaded ?? Fixed;
}

/** What holds an overlay's content. Dragging needs the gesture library, which comes with the first sheet: null until then. */
export function useContentFrame(isDraggable: boolean): ContentFrame | null {
  const [dragging, setDragging] = useState(() => loaded);
  useEffect(() => {
    if (isDraggable && !dragging) void load().then((frame) => setDragging(() => frame));
  }, [isDraggable, dragging]);
  return isDraggable ? dragging : Fixed;
}
