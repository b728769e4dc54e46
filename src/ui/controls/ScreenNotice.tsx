import type { ReactNode } from 'react';
import { Text, useWindowDimensions, View } from 'react-native';
import { themed, useThemedStyles } from '#/ui/theme/useThemedStyles';
import type { Icon } from '../icons/drawnIcon';
import { IconCircle } from '../icons/IconCircle';
import { NimboAurora } from '../motion/NimboAurora';
import { NimboIn } from '../motion/NimboIn';

interface ScreenNoticeProps {
  icon: Icon;
  title?: string;
  text?: string;
  /** No background glow, for use below a heading or beside other content. */
  plain?: boolean;
  children?: ReactNode;
}

/** In windows lower than this, the icon is left out, so that the text has room. */
const MIN_HEIGHT_WITH_ICON = 500;

/** Fills a screen that has nothing to show: explains why, and offers buttons. */
export function ScreenNotice({ icon, title, text, plain = false, children }: ScreenNoticeProps) {
  const styles = useThemedStyles(themedStyles);
  const hasIcon = useWindowDimensions().height >= MIN_HEIGHT_WITH_ICON;
  return (
    <View style={styles.screen}>
      {!plain && <NimboAurora intensity={0.7} />}
      <NimboIn style={styles.notice}>
        {hasIcon && <IconCircle icon={icon} size={64} iconSize={28} style={styles.mark} />}
        {!!title && (
          <Text role="heading" style={styles.title}>
            {title}
          </Text>
        )}
        {!!text && (
          <Text selectable style={styles.text}>
            {text}
          </Text>
        )}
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
  mark: { marginBottom: 6 },
  title: { color: colors.text, fontSize: 21, fontWeight: '800', textAlign: 'center' },
  text: { maxWidth: 300, color: colors.textSecondary, fontSize: 15, lineHeight: 22, textAlign: 'center' },
}));
