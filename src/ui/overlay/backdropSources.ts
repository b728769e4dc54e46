interface BackdropLayer {
  id: number;
  onRequestClose?: unknown;
  blurBehind: boolean;
  shown: boolean;
}

/**
 * Finds the view that each layer blurs, and the one that a new top layer would blur (`onTop`): the newest open closable
 * layer beneath, or else the app. No layer blurs if an open closable one beneath it doesn't. A closing layer still
 * blurs, but isn't blurred by others, since it is about to disappear.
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
