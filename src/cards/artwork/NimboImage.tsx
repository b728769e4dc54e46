import { useEffect, useInsertionEffect, useState } from 'react';
import { type StyleProp, StyleSheet, Text, View, type ViewStyle } from 'react-native';
import { type ImageLoadEvent, RemoteImage, type RemoteImageProps } from '#/platform/pictures/RemoteImage';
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
  fallbackUri?: string | null;
  style?: StyleProp<ViewStyle>;
  onError?: () => void;
  /** Called when both URLs have failed. Pass a stable function: a new one would be called again. */
  onFailed?: () => void;
  /** Whether to fill the view with the card colour if there is no URL. */
  placeholder?: boolean;
  /** Text shown while there is no image. */
  fallbackLabel?: string | null;
  /** Timeout for each URL. Only the value of the first render counts. */
  loadTimeoutMs?: number;
}

interface Shown {
  uri: string | undefined;
  fallbackUri: string | undefined;
  address: string | undefined;
  failed: boolean;
  /** Once shown, the label stays until an image covers it, so that it doesn't flicker with every retry. */
  label: 'none' | 'seen' | 'covered';
}

const start = (uri: string | undefined, fallbackUri: string | undefined): Shown => ({
  uri,
  fallbackUri,
  address: uri ?? fallbackUri,
  failed: false,
  label: uri || fallbackUri ? 'none' : 'seen',
});

/** Loads `uri`, or `fallbackUri` if that fails. Retries both later if neither loads. */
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
  const first = uri || undefined;
  const second = fallbackUri || undefined;
  const [shown, setShown] = useState(() => start(first, second));
  const isNew = shown.uri !== first || shown.fallbackUri !== second;
  if (isNew) setShown(start(first, second));

  const [controller] = useState(() => {
    const made: ArtController = new ArtController(
      artEnv,
      () => {
        const { uri: address, failed } = made.snapshot();
        setShown((last) => ({ ...last, address, failed, label: failed ? 'seen' : last.label }));
      },
      loadTimeoutMs,
    );
    return made;
  });
  // An insertion effect, since the controller needs its URLs before `RemoteImage` calls it in a layout effect.
  useInsertionEffect(() => void controller.setCandidates([first, second]), [controller, first, second]);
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
        if (label === 'seen') setShown((last) => ({ ...last, label: 'covered' }));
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
      {label === 'seen' && (
        <Text aria-hidden numberOfLines={3} allowFontScaling={false} style={[styles.label, themedSheet.label]}>
          {text}
        </Text>
      )}
      {address && image(StyleSheet.absoluteFill)}
    </View>
  );
}

const styles = StyleSheet.create({
  tile: { alignItems: 'center', justifyContent: 'center', padding: 10, overflow: 'hidden' },
  label: { fontSize: 13, lineHeight: 17, fontWeight: '700', textAlign: 'center' },
});

const themedStyles = themed((colors) => ({
  card: { backgroundColor: colors.cardBackground },
  label: { color: colors.text },
}));
