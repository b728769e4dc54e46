import type { ViewStyle } from 'react-native';

/** Full width on phones, centred on wider screens. */
export const settingsColumnStyle: ViewStyle = { width: '100%', maxWidth: 760, alignSelf: 'center' };
