import { StyleSheet, Text, View } from 'react-native';
import Animated, { css, cubicBezier } from 'react-native-reanimated';
import { radius } from '#/ui/theme/layoutTokens';
import { REACTION_SHOWN_MS } from './partyState';
import type { PartyReaction } from './state/roomState';

const MOST_SHOWN = 6;

/** In for 360 ms and out for the last 500, so that it has faded when it leaves the list. */
const floating = {
  animationName: css.keyframes({
    from: { opacity: 0, transform: [{ translateY: 14 }], animationTimingFunction: cubicBezier(0.33, 1, 0.68, 1) },
    '9%': { opacity: 1, transform: [{ translateY: 0 }] },
    '87.5%': { opacity: 1, animationTimingFunction: cubicBezier(0.32, 0, 0.67, 0) },
    to: { opacity: 0 },
  }),
  animationDuration: REACTION_SHOWN_MS,
  animationFillMode: 'forwards',
} as const;

/** The newest reactions over the picture, each beside its sender's name. */
export function FloatingReactions({ reactions, bottom }: { reactions: readonly PartyReaction[]; bottom: number }) {
  if (reactions.length === 0) return null;
  return (
    <View style={[styles.layer, { bottom }]}>
      {reactions.slice(-MOST_SHOWN).map(({ id, username, emote }) => (
        <Animated.View key={id} style={[styles.reaction, floating]}>
          {username ? (
            <Text numberOfLines={1} style={styles.name}>
              {username}
            </Text>
          ) : null}
          <Text style={styles.emote}>{emote}</Text>
        </Animated.View>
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
