import { StyleSheet, Text, View } from 'react-native';
import { animation } from '#/platform/views/animations';
import { radius } from '#/ui/theme/layoutTokens';
import { motion } from '#/ui/theme/motion';
import { REACTION_SHOWN_MS } from './partyState';
import type { PartyReaction } from './state/roomState';

const MAX_SHOWN = 6;

/** Fades in for 360 ms and out for the last 500 ms, before the reaction is removed from the list. */
const floating = animation(
  {
    from: { opacity: 0, transform: [{ translateY: 14 }], curve: { x1: 0.33, y1: 1, x2: 0.68, y2: 1 } },
    '9%': { opacity: 1, transform: [{ translateY: 0 }] },
    '87.5%': { opacity: 1, curve: { x1: 0.32, y1: 0, x2: 0.67, y2: 0 } },
    to: { opacity: 0 },
  },
  { duration: REACTION_SHOWN_MS, curve: motion.ease, atEnd: 'stay' },
);

export function FloatingReactions({ reactions, bottom }: { reactions: readonly PartyReaction[]; bottom: number }) {
  if (reactions.length === 0) return null;
  return (
    <View style={[styles.layer, { bottom }]}>
      {reactions.slice(-MAX_SHOWN).map(({ id, username, emote }) => (
        <View key={id} style={[styles.reaction, floating]}>
          {username ? (
            <Text numberOfLines={1} style={styles.name}>
              {username}
            </Text>
          ) : null}
          <Text style={styles.emote}>{emote}</Text>
        </View>
      ))}
    </View>
  );
}

const styles = StyleSheet.create({
  layer: { position: 'absolute', end: 16, paddingTop: 40, alignItems: 'flex-end', pointerEvents: 'none' },
  reaction: { flexDirection: 'row', alignItems: 'center', gap: 8, marginTop: 8 },
  name: {
    maxWidth: 150,
    paddingHorizontal: 10,
    paddingVertical: 4,
    borderRadius: radius.full,
    backgroundColor: 'rgba(0, 0, 0, 0.66)',
    color: '#fff',
    fontSize: 12,
    fontWeight: '700',
  },
  emote: { color: '#fff', fontSize: 30, filter: 'drop-shadow(0 1px 4px rgba(0, 0, 0, 0.6))' },
});
