import { StyleSheet } from 'react-native';
import { NimboButton, type NimboButtonProps } from '#/ui/controls/NimboButton';

/** A small button for the end of a row. */
export const PillButton = (props: Omit<NimboButtonProps, 'style'>) => <NimboButton {...props} style={styles.pill} />;

const styles = StyleSheet.create({ pill: { minHeight: 36, paddingHorizontal: 14 } });
