interface BackdropLayer {
  id: number;
  onRequestClose?: unknown;
  blurBehind: boolean;
  shown: boolean;
}

/**
 * Which view each layer's live blur copies, and which one a layer on top of all would copy.
 * A layer copies what lies just beneath it: the app, or the newest open closable layer below. An open closable layer
 * that does not blur ends the chain, and nothing above it blurs. A layer that is leaving still copies, but nobody
 * copies it, so what opens meanwhile is not left with a picture of something gone.
 */
export function backdropSources(
  layers: readonly BackdropLayer[],
  rootSource: string,
  sourceOf: (layerId: number) => string,
  isOpen: (layerId: number) => boolean = () => true,
): { sources: Map<number, string>; onTop: string | undefined } {
  const sources = new Map<number, string>();
  let onTop: string | undefined = rootSource;
  for (const layer of layers) {
    if (layer.blurBehind && layer.shown && onTop) sources.set(layer.id, onTop);
    if (layer.onRequestClose && isOpen(layer.id)) onTop = layer.blurBehind && onTop ? sourceOf(layer.id) : undefined;
  }
  return { sources, onTop };
}
