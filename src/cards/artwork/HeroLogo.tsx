import { useState } from 'react';
import { type StyleProp, Text, type TextStyle, View, type ViewStyle } from 'react-native';
import { NimboImage } from './NimboImage';
import { useArtFade } from './useArtFade';

interface HeroLogoProps {
  uri: string;
  title: string;
  width: number;
  /** Gives the height. */
  imageStyle?: StyleProp<ViewStyle>;
  titleStyle?: StyleProp<TextStyle>;
}

/** A title's logo, or its name when the logo does not load. Key it by the address. */
export function HeroLogo({ uri, title, width, imageStyle, titleStyle }: HeroLogoProps) {
  const [hasFailed, setFailed] = useState(false);
  const fade = useArtFade();
  if (hasFailed) {
    return (
      <Text numberOfLines={2} style={titleStyle}>
        {title}
      </Text>
    );
  }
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
