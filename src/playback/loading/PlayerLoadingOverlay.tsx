import { useState } from 'react';
import { StyleSheet, Text, View } from 'react-native';
import { NimboImage } from '#/cards/artwork/NimboImage';
import { t } from '#/i18n/messages';
import { GLASS } from '#/ui/theme/glassTokens';
import { LoadingBar, LoadingSpinner } from './LoadingIndicators';
import type { LoadingProgress } from './loadingProgress';

export interface PlayerLoadingOverlayProps {
  title?: string | null;
  imageUri?: string | null;
  logoUri?: string | null;
  /** Shows only a spinner over the video, for buffering during playback. */
  compact?: boolean;
  label?: string | null;
  progress?: LoadingProgress | null;
}

/** Covers the screen while a stream is searched for or opened. Lets touches through. */
export function PlayerLoadingOverlay({
  title,
  imageUri,
  logoUri,
  compact,
  label,
  progress,
}: PlayerLoadingOverlayProps) {
  if (compact) {
    return (
      <View style={[styles.layer, styles.compact]}>
        <LoadingSpinner progress={progress} />
      </View>
    );
  }
  return (
    <View style={[styles.layer, styles.cover]}>
      {imageUri ? (
        <NimboImage
          uri={imageUri}
          blurRadius={GLASS.panelBlurRadius}
          recyclingKey={`loading-frost-${imageUri}`}
          placeholder={false}
          style={styles.art}
        />
      ) : null}
      <View style={styles.veil} />
      <View style={styles.column}>
        <LogoOrTitle key={logoUri} logoUri={logoUri} title={title} />
        <LoadingBar label={label || t('Opening stream')} progress={progress} />
      </View>
    </View>
  );
}

export function LogoOrTitle({ logoUri, title }: Pick<PlayerLoadingOverlayProps, 'logoUri' | 'title'>) {
  const [failed, setFailed] = useState(false);
  if (logoUri && !failed) {
    return (
      <NimboImage
        uri={logoUri}
        contentFit="contain"
        placeholder={false}
        aria-label={title ?? undefined}
        onError={() => setFailed(true)}
        style={styles.logo}
      />
    );
  }
  return title ? (
    <Text numberOfLines={2} style={styles.title}>
      {title}
    </Text>
  ) : null;
}

const styles = StyleSheet.create({
  layer: { ...StyleSheet.absoluteFill, alignItems: 'center', justifyContent: 'center', pointerEvents: 'none' },
  compact: { paddingHorizontal: 24 },
  cover: { backgroundColor: '#000', overflow: 'hidden' },
  art: { ...StyleSheet.absoluteFill, opacity: 0.45 },
  veil: {
    ...StyleSheet.absoluteFill,
    backgroundImage: 'linear-gradient(to bottom, rgba(0,0,0,0.40) 0%, rgba(0,0,0,0.68) 60%, #000 100%)',
  },
  column: { width: 420, maxWidth: '84%', alignItems: 'center', gap: 24 },
  logo: { width: 260, maxWidth: '100%', height: 92 },
  title: { color: '#fff', fontSize: 26, fontWeight: '800', textAlign: 'center' },
});
