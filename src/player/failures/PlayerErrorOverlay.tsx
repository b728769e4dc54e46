import { type ComponentRef, useEffect, useRef } from 'react';
import { Pressable, ScrollView, StyleSheet, Text, View } from 'react-native';
import { COMMUNITY, COMMUNITY_COPY, openCommunityLink } from '#/feedback/community';
import { feedbackUi } from '#/feedback/feedbackUi';
import { t } from '#/i18n/messages';
import { trapFocus } from '#/platform/input/focus';
import type { PlayerError } from '#/playback/engineTypes';
import type { EngineName } from '#/playback/session/playerSession';
import { NimboButton } from '#/ui/controls/NimboButton';
import { AlertCircle, RefreshCw, Sources } from '#/ui/icons/icons';
import { NimboIn } from '#/ui/motion/NimboIn';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';

interface PlayerErrorOverlayProps {
  error: Pick<PlayerError, 'message'> & Partial<Pick<PlayerError, 'code' | 'otherEngine' | 'reportable'>>;
  onPlayWith: (engine: EngineName) => void;
  onChooseSource: () => void;
  onGoBack: () => void;
}

export function PlayerErrorOverlay({ error, onPlayWith, onChooseSource, onGoBack }: PlayerErrorOverlayProps) {
  const styles = useThemedStyles(themedStyles);
  const colors = useThemeColors();
  const overlay = useRef<ComponentRef<typeof View>>(null);
  useEffect(() => trapFocus(overlay.current), []);
  const { message, otherEngine, code = null } = error;
  const canPlayAnother = code !== 'ffmpeg_missing';

  return (
    <View ref={overlay} role="alertdialog" aria-modal aria-label={message} style={styles.overlay}>
      <ScrollView contentContainerStyle={styles.content}>
        <NimboIn style={styles.column}>
          <AlertCircle size={44} color={colors.primary} />
          <Text style={styles.message}>{message}</Text>
          <View style={styles.buttons}>
            {otherEngine && (
              <NimboButton
                label={otherEngine === 'mpv' ? t('Play with MPV') : t('Play with ExoPlayer')}
                icon={RefreshCw}
                onPress={() => onPlayWith(otherEngine)}
              />
            )}
            {canPlayAnother && (
              <NimboButton
                label={t('Choose another source')}
                icon={Sources}
                kind={otherEngine ? 'secondary' : 'primary'}
                onPress={onChooseSource}
              />
            )}
            <NimboButton label={t('Go Back')} kind={canPlayAnother ? 'secondary' : 'primary'} onPress={onGoBack} />
          </View>
          {COMMUNITY.discord && (
            <Pressable role="link" hitSlop={8} onPress={() => openCommunityLink('discord')}>
              <Text style={styles.help}>
                {COMMUNITY_COPY.stuck} <Text style={styles.link}>{COMMUNITY_COPY.getHelp}</Text>
              </Text>
            </Pressable>
          )}
          {error.reportable && (
            <Pressable
              role="button"
              hitSlop={8}
              onPress={() => feedbackUi.openForm({ kind: 'bug', context: 'player_error', errorCode: code })}
            >
              <Text style={[styles.help, styles.link]}>{t('Report a problem')}</Text>
            </Pressable>
          )}
        </NimboIn>
      </ScrollView>
    </View>
  );
}

const themedStyles = themed((colors) => ({
  overlay: { ...StyleSheet.absoluteFill, backgroundColor: 'rgba(0, 0, 0, 0.94)' },
  content: { flexGrow: 1, alignItems: 'center', justifyContent: 'center', padding: 16 },
  column: { width: '100%', maxWidth: 460, alignItems: 'center', gap: 16 },
  message: { color: colors.text, fontSize: 16, lineHeight: 22, fontWeight: '600', textAlign: 'center' },
  buttons: { width: 280, maxWidth: '100%', gap: 8 },
  help: { color: colors.textSecondary, fontSize: 13, textAlign: 'center' },
  link: { color: colors.primary, fontWeight: '700' },
}));
