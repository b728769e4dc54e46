import type { ReactNode } from 'react';
import { createStore, type StoreApi } from 'zustand/vanilla';
import type { Unsubscribe } from '#/platform/subscription';
import { backdropSources } from './backdropSources';

/** Native id of the view that holds the whole app beneath the overlays. */
export const BLUR_SOURCE_ID = 'kinzo-blur-source';
export const overlaySourceId = (layerId: number): string => `kinzo-overlay-${layerId}`;

export interface OverlayContent {
  content: ReactNode;
  /** Makes the layer closable: the back button closes the newest closable layer. */
  onRequestClose: (() => void) | undefined;
  blurBehind: boolean;
  /** Rendered: open, or animating out. */
  shown: boolean;
  /** False while it animates out. */
  open: boolean;
}

interface OverlayLayer extends OverlayContent {
  id: number;
  /** 0 until the layer first becomes closable. Layers with a higher `order` are on top. */
  order: number;
}

interface OverlayStackState {
  /** From the bottom up. */
  layers: readonly OverlayLayer[];
  set(id: number, content: OverlayContent): void;
  remove(id: number): void;
}

export type OverlayStack = StoreApi<OverlayStackState>;

const CONTENT_KEYS = ['content', 'onRequestClose', 'blurBehind', 'shown', 'open'] as const;

export function createOverlayStack(): OverlayStack {
  let lastOrder = 0;
  return createStore<OverlayStackState>()((update, get) => ({
    layers: [],
    set(id, content) {
      const { layers } = get();
      const earlier = layers.find((layer) => layer.id === id);
      if (earlier && CONTENT_KEYS.every((key) => earlier[key] === content[key])) return;
      const becomesClosable = content.onRequestClose && !earlier?.onRequestClose;
      const layer = { ...content, id, order: becomesClosable ? ++lastOrder : (earlier?.order ?? 0) };
      const next = earlier ? layers.map((other) => (other === earlier ? layer : other)) : [...layers, layer];
      update({ layers: next.sort((a, b) => a.order - b.order) });
    },
    remove(id) {
      const { layers } = get();
      if (layers.some((layer) => layer.id === id)) update({ layers: layers.filter((layer) => layer.id !== id) });
    },
  }));
}

export function backdropSourcesOf(layers: readonly OverlayLayer[]) {
  const leaving = new Set(layers.filter((layer) => !layer.open).map((layer) => layer.id));
  return backdropSources(layers, BLUR_SOURCE_ID, overlaySourceId, (id) => !leaving.has(id));
}

/** The mounted stack, for callers outside React. */
let shownStack: OverlayStack | undefined;

/** Makes this the stack that the functions below use. */
export function activateStack(stack: OverlayStack): Unsubscribe {
  shownStack = stack;
  return () => {
    if (shownStack === stack) shownStack = undefined;
  };
}

/** Asks the newest closable overlay to close. Returns whether there was one. */
export function closeTopOverlay(): boolean {
  const top = shownStack?.getState().layers.findLast((layer) => layer.onRequestClose);
  top?.onRequestClose?.();
  return top !== undefined;
}

/** Native id of the view that a new top layer would blur. */
export function backdropSourceOnTop(): string | undefined {
  return backdropSourcesOf(shownStack?.getState().layers ?? []).onTop;
}
