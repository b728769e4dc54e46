import { Text, useWindowDimensions, View } from 'react-native';
import { t } from '#/i18n/messages';
import { haptic } from '#/platform/input/haptics';
import { radius } from '#/ui/theme/layoutTokens';
import { themed, useThemedStyles } from '#/ui/theme/useThemedStyles';
import type { Icon } from '../icons/drawnIcon';
import { IconCircle } from '../icons/IconCircle';
import { AlertTriangle, Info } from '../icons/icons';
import { NimboOverlay } from '../overlay/NimboOverlay';
import { ChoiceButton, dangerColors } from './ChoiceButton';
import { ContentScroll } from './ContentScroll';

export interface DialogAction {
  label: string;
  destructive?: boolean;
  /** Runs after the dialog has begun to close. */
  onPress?: () => void;
}

export interface DialogRequest {
  title: string;
  message?: string;
  icon?: Icon;
  /** Makes the icon red. Buttons have their own `destructive`. */
  destructive?: boolean;
  /** With two or more, the first one declines and is shown last. The default is a single "OK". */
  actions?: readonly DialogAction[];
  /** For dialogs that the app opens by itself: waits until no other overlay is open. */
  isQueued?: boolean;
  /** Called if the dialog was closed or replaced without a choice. */
  onUnanswered?: () => void;
  /** Closes the dialog without a choice when its question no longer applies. */
  signal?: AbortSignal;
}

interface KinzoDialogProps extends Partial<DialogRequest> {
  visible: boolean;
  onDismiss: (chosen?: DialogAction) => void;
}

/** Ends the title with a full stop unless it has its own punctuation, such as the Arabic and Greek question marks. */
const asSentences = (title: string, message: string) => `${title}${/[.!?…؟;]$/.test(title) ? '' : '.'} ${message}`;

export function KinzoDialog({ visible, onDismiss, title = '', message, icon, destructive, actions }: KinzoDialogProps) {
  const styles = useThemedStyles(themedStyles);
  const { height } = useWindowDimensions();
  const DialogIcon = icon ?? (destructive ? AlertTriangle : Info);
  const choices = actions?.length ? actions : [{ label: t('OK') }];
  const [decline, confirm] = choices.length > 1 ? [choices[0], choices.slice(1)] : [undefined, choices];

  const words = message ? asSentences(title, message) : title;

  const choose = (action: DialogAction) => {
    onDismiss(action);
    action.onPress?.();
  };

  return (
    <NimboOverlay
      visible={visible}
      onRequestClose={() => onDismiss()}
      variant="dialog"
      aria-label={words}
      question={words}
      containerStyle={styles.container}
      surfaceStyle={[styles.card, { maxHeight: Math.max(0, height - 64) }]}
    >
      <ContentScroll style={styles.content}>
        <IconCircle
          icon={DialogIcon}
          size={48}
          iconSize={22}
          strokeWidth={2}
          tint={destructive ? dangerColors : undefined}
          style={styles.icon}
        />
        <Text role="heading" style={[styles.title, !message && styles.lastText]}>
          {title}
        </Text>
        {message ? (
          <Text selectable style={[styles.message, styles.lastText]}>
            {message}
          </Text>
        ) : null}
        <View key={words} style={styles.buttons}>
          {confirm.map((action) => (
            <ChoiceButton
              key={action.label}
              kind="confirm"
              label={action.label}
              destructive={action.destructive}
              onPress={() => {
                haptic('selection');
                choose(action);
              }}
            />
          ))}
          {decline && <ChoiceButton kind="decline" label={decline.label} onPress={() => choose(decline)} />}
        </View>
      </ContentScroll>
    </NimboOverlay>
  );
}

const themedStyles = themed((colors) => ({
  container: { paddingHorizontal: 28 },
  card: {
    width: '100%',
    maxWidth: 340,
    borderRadius: radius.xl,
    borderWidth: 1,
    paddingHorizontal: 22,
    paddingTop: 22,
    paddingBottom: 16,
  },
  content: { alignItems: 'center' },
  icon: { marginBottom: 14 },
  title: { color: '#fff', fontSize: 17, fontWeight: '700', textAlign: 'center', marginBottom: 6 },
  message: { color: colors.textSecondary, fontSize: 14, lineHeight: 20, textAlign: 'center' },
  lastText: { marginBottom: 18 },
  buttons: { alignSelf: 'stretch', gap: 10 },
}));
