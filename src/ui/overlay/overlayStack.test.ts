import { afterEach, describe, expect, it, vi } from 'vitest';
import { backdropSources } from './backdropSources';
import {
  activateStack,
  backdropSourceOnTop,
  closeTopOverlay,
  createOverlayStack,
  type OverlayContent,
} from './overlayStack';

const content: OverlayContent = {
  content: 'text',
  onRequestClose: undefined,
  blurBehind: true,
  shown: true,
  open: true,
};

describe('the chain of blurs', () => {
  const close = () => {};
  const layer = (id: number, changes = {}) => ({
    id,
    onRequestClose: close,
    blurBehind: true,
    shown: true,
    ...changes,
  });
  it.each([
    ['no layers', [], [], {}, 'app'],
    ['each blurs the open one beneath it', [layer(1), layer(2)], [], { 1: 'app', 2: 'layer 1' }, 'layer 2'],
    [
      'one without a blur ends the chain',
      [layer(1), layer(2, { blurBehind: false }), layer(3)],
      [],
      { 1: 'app' },
      undefined,
    ],
    ['a closing one is no source', [layer(1), layer(2)], [1], { 1: 'app', 2: 'app' }, 'layer 2'],
    [
      'one that cannot be closed is no source',
      [layer(1, { onRequestClose: undefined }), layer(2)],
      [],
      { 1: 'app', 2: 'app' },
      'layer 2',
    ],
    ['a hidden one blurs nothing', [layer(1, { shown: false, onRequestClose: undefined })], [], {}, 'app'],
  ])('%s', (_, layers, leaving: number[], sources, onTop) => {
    const chain = backdropSources(
      layers,
      'app',
      (id) => `layer ${id}`,
      (id) => !leaving.includes(id),
    );
    expect({ sources: Object.fromEntries(chain.sources), onTop: chain.onTop }).toEqual({ sources, onTop });
  });
});

describe('the stack', () => {
  const stack = createOverlayStack();
  let hide = activateStack(stack);
  afterEach(() => {
    for (const { id } of stack.getState().layers) stack.getState().remove(id);
  });

  it('closes the overlay that opened last, not the one that mounted last', () => {
    const closed: string[] = [];
    const { set, remove } = stack.getState();
    const closable = (name: string) => ({ ...content, onRequestClose: () => closed.push(name) });
    set(1, closable('first'));
    set(2, closable('second'));
    set(1, { ...content, shown: false });
    set(1, closable('first, opened again'));
    expect([closeTopOverlay(), closed.pop()]).toEqual([true, 'first, opened again']);
    remove(1);
    expect([closeTopOverlay(), closed.pop()]).toEqual([true, 'second']);
    set(2, { ...content, shown: false });
    expect(closeTopOverlay()).toBe(false);
  });

  it('notifies only of changes', () => {
    const changed = vi.fn();
    const end = stack.subscribe(changed);
    stack.getState().set(1, content);
    stack.getState().set(1, { ...content });
    expect(changed).toHaveBeenCalledTimes(1);
    end();
  });

  it('is ignored once it is unmounted', () => {
    stack.getState().set(1, { ...content, onRequestClose: () => {} });
    expect(backdropSourceOnTop()).toBe('kinzo-overlay-1');
    hide();
    expect([closeTopOverlay(), backdropSourceOnTop()]).toEqual([false, 'kinzo-blur-source']);
    hide = activateStack(stack);
  });
});
