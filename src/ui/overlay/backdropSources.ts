interface BackdropLayer {
  id: number;
  onRequestClose?: unknown;
  blurBehind: boolean;
  shown: boolean;
}

/**
 * Finds the view that each layer blurs: the next layer beneath it that is open and has `onRequestClose`, or else the
 * app. If that layer has no blur, those above it have none either. `onTop` is the view that a new top layer would blur.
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
