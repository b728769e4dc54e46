import type { ComponentProps } from 'react';
import type { TextInput as NativeTextInput, TextStyle } from 'react-native';
import { TextInput as PlainTextInput, StyleSheet } from 'react-native-web';
import { textFont } from './textDefaults';

function Field({ style, selectionColor, ...field }: ComponentProps<typeof NativeTextInput>) {
  // The page's style sheet uses them for what no style of an element reaches: marked text, and text that the browser
  // filled in by itself.
  const reached = {
    '--selection-color': selectionColor,
    '--text-color': StyleSheet.flatten(style)?.color,
  } as TextStyle;
  return <PlainTextInput {...field} style={[textFont(), style, reached]} />;
}

export const TextInput = Object.assign(Field, { State: PlainTextInput.State });
