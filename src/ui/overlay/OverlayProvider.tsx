import { type ReactNode, useLayoutEffect, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { useStore } from 'zustand';
import { BackdropOwnerContext } from './BackdropBlur';
import { OverlayStackContext } from './OverlayPortal';
import { activateStack, BLUR_SOURCE_ID, backdropSourcesOf, createOverlayStack, overlaySourceId } from './overlayStack';

/**
 * Renders the app and, above it, all open sheets, dialogs, panels and menus. Their content gets the contexts around
 * this provider, not those around the component that opened it.
 */
export function OverlayProvider({ children }: { children: ReactNode }) {
  const [stack] = useState(createOverlayStack);
  const layers = useStore(stack, (state) => state.layers);
  const { sources } = backdropSourcesOf(layers);

  useLayoutEffect(() => activateStack(stack), [stack]);

  return (
    <OverlayStackContext value={stack}>
      <View id={BLUR_SOURCE_ID} collapsable={false} style={styles.app}>
        {children}
      </View>
      {layers.length > 0 && (
        <View style={styles.layer}>
          {layers.map(({ id, content }) => (
            <View key={id} id={overlaySourceId(id)} collapsable={false} style={styles.layer}>
              <BackdropOwnerContext value={sources.get(id)}>{content}</BackdropOwnerContext>
            </View>
          ))}
        </View>
      )}
    </OverlayStackContext>
  );
}

const styles = StyleSheet.create({
  app: { flex: 1 },
  layer: { ...StyleSheet.absoluteFill, pointerEvents: 'box-none' },
});
