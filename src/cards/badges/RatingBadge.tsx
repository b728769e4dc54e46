import { StyleSheet, Text } from 'react-native';
import { Star } from '#/ui/icons/icons';
import { BADGE, BadgePlate, type BlurSource } from './BadgePlate';

export function RatingBadge({ rating, blurSource }: { rating: number; blurSource: BlurSource }) {
  return (
    <BadgePlate style={styles.badge} blurSource={blurSource}>
      <Star size={BADGE.icon} color={BADGE.rating} />
      <Text style={styles.text}>{rating.toFixed(1)}</Text>
    </BadgePlate>
  );
}

const styles = StyleSheet.create({
  badge: { position: 'absolute', top: BADGE.inset, end: BADGE.inset },
  text: { color: BADGE.rating, fontSize: BADGE.fontSize, fontWeight: BADGE.fontWeight },
});
