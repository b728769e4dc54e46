import type { ViewStyle } from 'react-native';

/** Fills a phone, and stands centred on anything wider. */
export const settingsColumn: ViewStyle = { width: '100%', maxWidth: 760, alignSelf: 'center' };
