import type { ReactNode } from 'react';
import { type StyleProp, StyleSheet, type ViewStyle } from 'react-native';
import { useStoreWhileVisible } from '#/core/useStoreWhileVisible';
import { activeFilter, type SourceScan } from '../search/sourceScan';
import { AddonLoadChip, AllChip, type ListVariant } from './AddonLoadChip';
import { FadeScrollRow } from './FadeScrollRow';

interface AddonChipsProps {
  scan: SourceScan;
  variant: ListVariant;
  /** Shown before the chips. */
  leading?: ReactNode;
  style?: StyleProp<ViewStyle>;
}

/**
 * Filter chips: "All", and one for each add-on. With a single add-on, the sources screen shows only "All", and the
 * player's panel no chips.
 */
export function AddonChips({ scan, variant, leading, style }: AddonChipsProps) {
  const loadStates = useStoreWhileVisible(scan.store, (state) => state.loadStates);
  const total = useStoreWhileVisible(scan.store, (state) => state.orderedRows.length);
  const filter = useStoreWhileVisible(scan.store, activeFilter);
  const chips = loadStates.length > 1 ? loadStates : [];
  if (variant === 'panel' && chips.length === 0) return null;
  return (
    <FadeScrollRow style={style} contentContainerStyle={styles.content}>
      {leading}
      {loadStates.length > 0 && (
        <AllChip count={total} variant={variant} selected={filter === null} onPress={() => scan.chooseAddon(null)} />
      )}
      {chips.map((chip) => (
        <AddonLoadChip
          key={chip.id}
          chip={chip}
          variant={variant}
          selected={chip.id === filter}
          onPress={() => scan.chooseAddon(chip.id === filter ? null : chip.id)}
        />
      ))}
    </FadeScrollRow>
  );
}

// The focus ring needs room above and below.
const styles = StyleSheet.create({ content: { gap: 8, paddingHorizontal: 16, paddingVertical: 4 } });
