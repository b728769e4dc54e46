import type { ReactNode } from 'react';
import { Text, View } from 'react-native';
import { radius } from '#/ui/theme/layoutTokens';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';
import type { Icon } from '../icons/drawnIcon';
import { NimboAurora } from '../motion/NimboAurora';
import { NimboIn } from '../motion/NimboIn';

interface ScreenNoticeProps {
  icon: Icon;
  title?: string;
  text?: string;
  /** Without the light behind it, where it stands below a heading or among other things. */
  plain?: boolean;
  children?: ReactNode;
}

/** Fills a screen that has nothing to show, with the reason and the buttons that lead on. */
export function ScreenNotice({ icon: NoticeIcon, title, text, plain = false, children }: ScreenNoticeProps) {
  const styles = useThemedStyles(themedStyles);
  const { primary } = useThemeColors();
  return (
    <View style={styles.screen}>
      {!plain && <NimboAurora intensity={0.7} />}
      <NimboIn style={styles.notice}>
        <View style={styles.mark}>
          <NoticeIcon size={28} color={primary} />
        </View>
        {!!title && (
          <Text role="heading" style={styles.title}>
            {title}
          </Text>
        )}
        {!!text && <Text style={styles.text}>{text}</Text>}
        {children}
      </NimboIn>
    </View>
  );
}

const themedStyles = themed((colors) => ({
  screen: { flex: 1, overflow: 'hidden' },
  notice: {
    flex: 1,
    alignItems: 'center',
    justifyContent: 'center',
    gap: 12,
    paddingHorizontal: 32,
    paddingBottom: 72,
  },
  mark: {
    alignItems: 'center',
    justifyContent: 'center',
    width: 64,
    height: 64,
    marginBottom: 6,
    borderRadius: radius.full,
    backgroundColor: colors.primaryMuted,
  },
  title: { color: colors.text, fontSize: 21, fontWeight: '800', textAlign: 'center' },
  text: { maxWidth: 300, color: colors.textSecondary, fontSize: 15, lineHeight: 22, textAlign: 'center' },
}));
