import { type ComponentType, type ReactNode, useEffect, useState } from 'react';

export type ContentFrame = ComponentType<{ onClose: () => void; children: ReactNode }>;

const Fixed: ContentFrame = ({ children }) => children;

let loaded: ContentFrame | null = null;

async function load(): Promise<ContentFrame> {
  // If the module fails to load, sheets still open. They just can't be dragged.
  const code = await import('./DragToClose').catch(() => null);
  loaded = code?.DragToClose ?? null;
  return loaded ?? Fixed;
}

/** The component around an overlay's content. Null while the first draggable sheet loads the gesture library. */
export function useDraggableFrame(isDraggable: boolean): ContentFrame | null {
  const [dragging, setDragging] = useState(() => loaded);
  useEffect(() => {
    if (isDraggable && !dragging) void load().then((frame) => setDragging(() => frame));
  }, [isDraggable, dragging]);
  return isDraggable ? dragging : Fixed;
}
