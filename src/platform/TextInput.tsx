import type { ComponentProps } from 'react';
import type { TextInput as NativeTextInput } from 'react-native';
import { TextInput as PlainTextInput } from 'react-native-web';
import { textFont } from './textDefaults';

function Field({ style, ...field }: ComponentProps<typeof NativeTextInput>) {
  return <PlainTextInput {...field} style={[textFont(), style]} />;
}

export const TextInput = Object.assign(Field, { State: PlainTextInput.State });
