import type { ComponentProps } from 'react';
import type { TextInput as NativeTextInput, TextStyle } from 'react-native';
import { TextInput as PlainTextInput, StyleSheet } from 'react-native-web';
import { isRightToLeft } from '../../device/locales';
import { textDefaults } from './textDefaults';
import { directionOf, mirroredAlignment } from './textDirection';

function Field({ style, selectionColor, ...field }: ComponentProps<typeof NativeTextInput>) {
  // Used by page.css for selected text and autofilled text, which inline styles can't reach.
  const variables = {
    '--selection-color': selectionColor,
    '--text-color': StyleSheet.flatten(style)?.color,
  } as TextStyle;
  const isMirrored = isRightToLeft();
  return (
    <PlainTextInput
      {...(isMirrored && directionOf(field.value || field.placeholder))}
      {...field}
      style={[textDefaults(), style, variables, isMirrored && mirroredAlignment(style)]}
    />
  );
}

export const TextInput = Object.assign(Field, { State: PlainTextInput.State });
