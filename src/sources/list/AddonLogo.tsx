import { useState } from 'react';
import { StyleSheet, Text } from 'react-native';
import { RemoteImage } from '#/platform/pictures/RemoteImage';

/** An add-on's logo, or the first two letters of its name. Has no label, since the name is always beside it. */
export function AddonLogo({ logo, name, size }: { logo: string | null; name: string; size: number }) {
  const [failedLogo, setFailedLogo] = useState<string | null>(null);
  const box = { width: size, height: size, borderRadius: size / 4 };
  if (logo && logo !== failedLogo) {
    return <RemoteImage uri={logo} contentFit="contain" style={box} onError={() => setFailedLogo(logo)} />;
  }
  return (
    <Text aria-hidden style={[styles.tile, box, { fontSize: size * 0.42, lineHeight: size }]}>
      {[...name].slice(0, 2).join('').toUpperCase()}
    </Text>
  );
}

const styles = StyleSheet.create({
  tile: { backgroundColor: '#2c313b', color: '#d2d4d8', fontWeight: '800', textAlign: 'center', overflow: 'hidden' },
});
