import { StyleSheet, View } from 'react-native';
import { CountBadge } from '#/ui/controls/CountBadge';
import { NimboButton, type NimboButtonKind } from '#/ui/controls/NimboButton';
import { Play, Plus } from '#/ui/icons/icons';
import { Examples, Section } from '../Section';

const kinds: NimboButtonKind[] = ['primary', 'secondary', 'danger', 'text'];

export default function Controls() {
  return (
    <>
      <Section title="Buttons">
        {kinds.map((kind) => (
          <Examples key={kind}>
            <NimboButton kind={kind} label="Play" />
            <NimboButton kind={kind} label="With an icon" icon={kind === 'text' ? Plus : Play} />
            <NimboButton kind={kind} label="Busy" busy />
            <NimboButton kind={kind} label="Disabled" disabled />
            {kind === 'text' && <NimboButton kind={kind} label="Muted" muted />}
          </Examples>
        ))}
        <NimboButton
          label="As wide as its place, with a label that is longer than any button should have"
          icon={Play}
        />
      </Section>
      <Section title="Counts">
        <Examples>
          {[0, 1, 12, 99, 100].map((count) => (
            <View key={count} style={styles.count}>
              <CountBadge count={count} />
            </View>
          ))}
        </Examples>
      </Section>
    </>
  );
}

const styles = StyleSheet.create({ count: { minWidth: 4 } });
