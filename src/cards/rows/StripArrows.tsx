import { useState } from 'react';
import { Pressable, StyleSheet } from 'react-native';
import { t } from '#/i18n/messages';
import { useReducedMotion } from '#/platform/device/motion';
import { EnteringView } from '#/platform/views/MovingView';
import { ChevronLeft, ChevronRight } from '#/ui/icons/icons';
import { motion } from '#/ui/theme/motion';

interface StripArrowsProps {
  title: string;
  centerY: number;
  before: boolean;
  after: boolean;
  onMove: (way: 1 | -1) => void;
}

const SIZE = 44;
const ENTRANCE = { distance: 0, duration: motion.durations.fast, delay: 0, curve: motion.fadeEase };

/** Arrow buttons for mouse users. Touch and keyboard reach every card without them. */
export function StripArrows({ title, centerY, before, after, onMove }: StripArrowsProps) {
  const entrance = useReducedMotion() ? null : ENTRANCE;
  // An arrow stays visible, but disabled, at the end of the row: a quick second click would otherwise hit a card.
  const [seen, setSeen] = useState({ before, after });
  if ((before && !seen.before) || (after && !seen.after)) {
    setSeen({ before: before || seen.before, after: after || seen.after });
  }
  const top = centerY - SIZE / 2;
  return (
    <>
      {seen.before && (
        <EnteringView entrance={entrance} style={[styles.place, { top, start: 8 }]}>
          <Pressable
            role="button"
            aria-label={t('Back in {title}', { title })}
            tabIndex={-1}
            aria-disabled={!before}
            style={[styles.button, !before && styles.atEnd]}
            onPress={() => before && onMove(-1)}
          >
            <ChevronLeft size={24} color="#ffffff" />
          </Pressable>
        </EnteringView>
      )}
      {seen.after && (
        <EnteringView entrance={entrance} style={[styles.place, { top, end: 8 }]}>
          <Pressable
            role="button"
            aria-label={t('More of {title}', { title })}
            tabIndex={-1}
            aria-disabled={!after}
            style={[styles.button, !after && styles.atEnd]}
            onPress={() => after && onMove(1)}
          >
            <ChevronRight size={24} color="#ffffff" />
          </Pressable>
        </EnteringView>
      )}
    </>
  );
}

const styles = StyleSheet.create({
  place: { position: 'absolute' },
  button: {
    width: SIZE,
    height: SIZE,
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: SIZE / 2,
    borderWidth: 1,
    borderColor: 'rgba(255, 255, 255, 0.2)',
    backgroundColor: 'rgba(8, 12, 18, 0.82)',
  },
  atEnd: { opacity: 0.4 },
});
