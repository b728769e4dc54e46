import { type ReactNode, useState } from 'react';
import { type StyleProp, View, type ViewStyle } from 'react-native';
import { NimboImage } from './NimboImage';
import { useArtFade } from './useArtFade';

interface HeroLogoProps {
  uri: string;
  title: string;
  width: number;
  /** Must contain the logo's height. */
  imageStyle?: StyleProp<ViewStyle>;
  fallback: ReactNode;
}

/** A title's logo. Use its URL as the `key`, so that a new logo starts without the old one's error. */
export function HeroLogo({ uri, title, width, imageStyle, fallback }: HeroLogoProps) {
  const [hasFailed, setFailed] = useState(false);
  const fade = useArtFade();
  if (hasFailed) return fallback;
  return (
    <View style={fade.style}>
      <NimboImage
        uri={uri}
        aria-label={title}
        contentFit="contain"
        placeholder={false}
        priority="high"
        onLoad={fade.onLoad}
        onFailed={() => setFailed(true)}
        style={[imageStyle, { width }]}
      />
    </View>
  );
}
