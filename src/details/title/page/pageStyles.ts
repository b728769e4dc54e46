import { StyleSheet } from 'react-native';

// Positions and sizes that a title's page shares with its skeleton.

const ACTION_HEIGHT = 46;

export const pageStyles = StyleSheet.create({
  name: { position: 'absolute', start: 20, end: 20, bottom: 24, alignItems: 'center' },
  top: { gap: 18 },
  pills: {
    flexDirection: 'row',
    flexWrap: 'wrap',
    alignItems: 'center',
    justifyContent: 'center',
    gap: 6,
    minHeight: 24,
  },
});

const row = { flexDirection: 'row', flexWrap: 'wrap', gap: 8 } as const;
const menu = { width: ACTION_HEIGHT, height: ACTION_HEIGHT };

const sharedLine = StyleSheet.create({
  row,
  play: { minWidth: 84, height: ACTION_HEIGHT },
  pill: { flex: 1, minWidth: 0, height: ACTION_HEIGHT, paddingHorizontal: 3 },
  menu,
});

const freeLine = StyleSheet.create({
  row: { ...row, justifyContent: 'center' },
  play: { minWidth: 104, height: ACTION_HEIGHT },
  pill: { minWidth: 126, height: ACTION_HEIGHT, paddingHorizontal: 16 },
  menu,
});

export const actionStyles = (hasFreeLine: boolean) => (hasFreeLine ? freeLine : sharedLine);
