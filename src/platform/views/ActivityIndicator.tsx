import type { ActivityIndicatorProps } from 'react-native';
import { ActivityIndicator as PlainActivityIndicator } from 'react-native-web';

/**
 * Without a label, screen readers skip the indicator. Use that only next to a text or control that says what is
 * loading.
 */
export function ActivityIndicator(props: ActivityIndicatorProps) {
  return <PlainActivityIndicator aria-hidden={!(props['aria-label'] ?? props.accessibilityLabel)} {...props} />;
}
