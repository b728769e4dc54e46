import { View } from 'react-native';

interface RepeatedPictureProps {
  address: string;
  width: number;
  height: number;
  /** How far below the view's top a copy begins; the space above it holds the end of another. */
  start: number;
}

/** A picture at its own size, repeated downwards. An image view would repeat it from its middle. */
export function RepeatedPicture({ address, width, height, start }: RepeatedPictureProps) {
  return (
    <View
      style={{
        width,
        height,
        backgroundImage: `url("${address}")`,
        backgroundRepeat: 'repeat-y',
        backgroundPosition: `0px ${start}px`,
      }}
    />
  );
}
