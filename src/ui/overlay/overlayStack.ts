import type { ReactNode } from 'react';
import { createStore, type StoreApi } from 'zustand/vanilla';
import type { Unsubscribe } from '#/platform/subscription';
import { backdropSources } from './backdropSources';

/** Native id of the view that holds the whole app beneath the overlays. */
export const BLUR_SOURCE_ID = 'kinzo-blur-source';
export const overlaySourceId = (layerId: number): string => `kinzo-overlay-${layerId}`;

export interface OverlayContent {
  content: ReactNode;
  /** A layer with one is closable: the back button closes the newest of them. */
  onRequestClose: (() => void) | undefined;
  blurBehind: boolean;
  /** Drawn: visible, or on its way out. */
  shown: boolean;
  /** False while it is on its way out. */
  open: boolean;
}

interface OverlayLayer extends OverlayContent {
  id: number;
  /** 0 until the layer first becomes closable; then the higher, the nearer to the viewer. */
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

export function sourcesOf(layers: readonly OverlayLayer[]) {
  const leaving = new Set(layers.filter((layer) => !layer.open).map((layer) => layer.id));
  return backdropSources(layers, BLUR_SOURCE_ID, overlaySourceId, (id) => !leaving.has(id));
}

/** The stack that is on screen, for what asks it without being part of its tree. */
let shownStack: OverlayStack | undefined;

/** Makes this stack the one that the functions below mean. */
export function showStack(stack: OverlayStack): Unsubscribe {
  shownStack = stack;
  return () => {
    if (shownStack === stack) shownStack = undefined;
  };
}

/** Asks the newest closable overlay to close. Answers whether there was one. */
export function closeTopOverlay(): boolean {
  const top = shownStack?.getState().layers.findLast((layer) => layer.onRequestClose);
  top?.onRequestClose?.();
  return top !== undefined;
}

/** The view that a blur above everything would copy. */
export function backdropSourceOnTop(): string | undefined {
  return sourcesOf(shownStack?.getState().layers ?? []).onTop;
}
