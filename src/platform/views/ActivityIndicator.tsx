import type { ActivityIndicatorProps } from 'react-native';
import { ActivityIndicator as PlainActivityIndicator } from 'react-native-web';

/** One without a label only goes with a text or a control that says what is going on; a screen reader passes over it. */
export function ActivityIndicator(props: ActivityIndicatorProps) {
  return <PlainActivityIndicator aria-hidden={!(props['aria-label'] ?? props.accessibilityLabel)} {...props} />;
}
