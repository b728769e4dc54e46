import { useEffect, useInsertionEffect, useState } from 'react';
import { type StyleProp, StyleSheet, Text, View, type ViewStyle } from 'react-native';
import { type ImageLoadEvent, RemoteImage, type RemoteImageProps } from '#/platform/pictures/RemoteImage';
import { animation } from '#/platform/views/animations';
import { motion } from '#/ui/theme/motion';
import { themed, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { ART_LOAD_TIMEOUT_MS, ArtController } from './ArtController';
import { artEnv } from './artEnv';

export type { ImageLoadEvent };

type PassedOn = Pick<
  RemoteImageProps,
  'contentFit' | 'contentPosition' | 'transition' | 'recyclingKey' | 'priority' | 'blurRadius' | 'onLoad' | 'aria-label'
>;

interface NimboImageProps extends PassedOn {
  uri?: string | null;
  /** The URLs to try if `uri` fails, best first. */
  fallbackUri?: string | readonly string[] | null;
  style?: StyleProp<ViewStyle>;
  onError?: () => void;
  /** Called when all URLs have failed. Pass a stable function: a new one would be called again. */
  onFailed?: () => void;
  /** Whether to fill the view with the card colour if there is no URL. */
  placeholder?: boolean;
  /** Text shown while there is no image. */
  fallbackLabel?: string | null;
  /** Timeout for each URL. Only the value of the first render counts. */
  loadTimeoutMs?: number;
}

interface Shown {
  /** All URLs of the image, joined. */
  key: string;
  address: string | undefined;
  failed: boolean;
  /**
   * Once shown, the label stays until an image covers it, so that it doesn't flicker with every retry. "late" if it
   * appears only after a while, in which the second URL usually loads.
   */
  label: 'none' | 'late' | 'seen' | 'covered';
}

const start = (key: string, address: string | undefined): Shown => ({
  key,
  address,
  failed: false,
  label: address ? 'none' : 'seen',
});

/** Loads `uri`, or `fallbackUri` if that fails. Retries all URLs later if none loads. */
export function NimboImage({
  uri,
  fallbackUri,
  style,
  onLoad,
  onError,
  onFailed,
  placeholder = true,
  fallbackLabel,
  loadTimeoutMs = ART_LOAD_TIMEOUT_MS,
  ...picture
}: NimboImageProps) {
  const themedSheet = useThemedStyles(themedStyles);
  const addresses = [uri, fallbackUri].flat().filter((candidate): candidate is string => !!candidate);
  const key = addresses.join('\n');
  const [shown, setShown] = useState(() => start(key, addresses[0]));
  if (shown.key !== key) setShown(start(key, addresses[0]));

  const [controller] = useState(() => {
    const made: ArtController = new ArtController(
      artEnv,
      () => {
        const { uri: address, failed } = made.snapshot();
        // A URL has failed, and the next one may take long.
        setShown((last) => ({ ...last, address, failed, label: last.label === 'none' && !failed ? 'late' : 'seen' }));
      },
      loadTimeoutMs,
    );
    return made;
  });
  // An insertion effect, since the controller needs its URLs before `RemoteImage` calls it in a layout effect.
  useInsertionEffect(() => void controller.setCandidates(addresses), [controller, addresses]);
  useInsertionEffect(() => () => controller.dispose(), [controller]);

  const { address, failed, label } = shown;
  useEffect(() => {
    if (failed) onFailed?.();
  }, [failed, onFailed]);

  const image = (ownStyle: StyleProp<ViewStyle>) => (
    <RemoteImage
      {...picture}
      uri={address}
      style={ownStyle}
      onWaiting={() => controller.handleWaiting()}
      onRequest={() => controller.handleRequest()}
      onLoad={(event) => {
        controller.handleLoad();
        if (label !== 'none') setShown((last) => ({ ...last, label: 'covered' }));
        onLoad?.(event);
      }}
      onError={() => {
        controller.handleError();
        onError?.();
      }}
    />
  );
  const text = fallbackLabel?.trim();
  if (!text || label === 'none') return image([!address && placeholder && themedSheet.card, style]);
  return (
    <View style={[styles.tile, themedSheet.card, style]}>
      {label !== 'covered' && (
        <Text
          aria-hidden
          numberOfLines={3}
          allowFontScaling={false}
          style={[styles.label, label === 'late' && appearing, themedSheet.label]}
        >
          {text}
        </Text>
      )}
      {address && image(StyleSheet.absoluteFill)}
    </View>
  );
}

const appearing = animation({ from: { opacity: 0 }, '70%': { opacity: 0 } }, { duration: 1400, curve: motion.ease });

const styles = StyleSheet.create({
  tile: { alignItems: 'center', justifyContent: 'center', padding: 10, overflow: 'hidden' },
  label: { fontSize: 13, lineHeight: 17, fontWeight: '700', textAlign: 'center' },
});

const themedStyles = themed((colors) => ({
  card: { backgroundColor: colors.cardBackground },
  label: { color: colors.text },
}));
