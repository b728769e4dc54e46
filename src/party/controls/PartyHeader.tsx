import type { ReactNode } from 'react';
import { Text, View } from 'react-native';
import { BackButton } from '#/ui/navigation/BackButton';
import { LabelPill } from '#/ui/settingRows/LabelPill';
import { spacing } from '#/ui/theme/layoutTokens';
import { themed, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { partyStyles } from './partyStyles';

interface PartyHeaderProps {
  title: string;
  pill?: string;
  onBack: () => void;
  /** A button at the end of the header. */
  children?: ReactNode;
}

export function PartyHeader({ title, pill, onBack, children }: PartyHeaderProps) {
  const shared = useThemedStyles(partyStyles);
  const styles = useThemedStyles(themedStyles);
  return (
    <View style={[shared.column, shared.row, styles.header]}>
      <BackButton onPress={onBack} />
      <View style={[shared.fill, shared.line, styles.middle]}>
        <Text role="heading" numberOfLines={1} style={styles.title}>
          {title}
        </Text>
        {pill !== undefined && <LabelPill text={pill} quiet />}
      </View>
      <View style={styles.end}>{children}</View>
    </View>
  );
}

const themedStyles = themed((colors) => ({
  header: { paddingTop: spacing.lg, paddingBottom: spacing.md },
  middle: { justifyContent: 'center' },
  title: { flexShrink: 1, color: colors.text, fontSize: 20, fontWeight: '800' },
  end: { width: 40 },
}));
