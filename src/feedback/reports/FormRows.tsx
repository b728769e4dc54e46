import { Image, Pressable, type StyleProp, StyleSheet, Text, View, type ViewStyle } from 'react-native';
import { useStore } from 'zustand';
import { t } from '#/i18n/messages';
import { NimboButton } from '#/ui/controls/NimboButton';
import { FormField, type FormFieldProps } from '#/ui/form/FormField';
import { ChevronDown, ChevronUp, ImagePlus } from '#/ui/icons/icons';
import { radius } from '#/ui/theme/layoutTokens';
import { useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { feedbackStyles } from '../feedbackStyles';
import {
  FEEDBACK_PLATFORM,
  FEEDBACK_PLATFORMS,
  feedbackErrorMessage,
  fieldProblem,
  platformsFor,
  type TextFieldName,
  togglePlatform,
} from './feedbackRules';
import { editDraft, formStore, pickScreenshot, touchField } from './formStore';

interface DraftFieldProps extends FormFieldProps {
  field: TextFieldName;
  placeholder: string;
  help?: string;
}

export function DraftField({ field, label, placeholder, help, ...input }: DraftFieldProps) {
  const styles = useThemedStyles(feedbackStyles);
  const { draft, touched } = useStore(formStore);
  const error = touched.includes(field) ? feedbackErrorMessage(fieldProblem(draft, field)) : null;
  return (
    <View style={styles.tight}>
      <Text aria-hidden style={styles.label}>
        {label}
      </Text>
      <FormField
        {...input}
        label={placeholder}
        aria-label={label}
        value={draft[field]}
        invalid={error !== null}
        onChangeText={(text) => editDraft({ [field]: text })}
        onBlur={() => touchField(field)}
        style={input.multiline ? own.details : own.oneLine}
      />
      {error ? (
        <Text role="alert" style={styles.error}>
          {error}
        </Text>
      ) : (
        help && <Text style={styles.hint}>{help}</Text>
      )}
    </View>
  );
}

function Pill({
  label,
  ...pill
}: {
  role: 'radio' | 'checkbox';
  label: string;
  'aria-checked': boolean;
  onPress: () => void;
}) {
  const styles = useThemedStyles(feedbackStyles);
  return (
    <Pressable {...pill} style={[styles.pill, pill['aria-checked'] && styles.tinted]}>
      <Text style={[styles.hint, pill['aria-checked'] && styles.accent]}>{label}</Text>
    </Pressable>
  );
}

export function PlatformChoice() {
  const styles = useThemedStyles(feedbackStyles);
  const { draft } = useStore(formStore);
  const chosen = platformsFor(draft.platformMode, draft.picked);
  const ownLabel = FEEDBACK_PLATFORMS.find(({ key }) => key === FEEDBACK_PLATFORM)?.label();
  return (
    <View style={styles.tight}>
      <Text style={styles.label}>{t('Platform')}</Text>
      <View role="radiogroup" aria-label={t('Platform')} style={styles.wrap}>
        <Pill
          role="radio"
          label={`${t('This device only')} (${ownLabel})`}
          aria-checked={draft.platformMode === 'this'}
          onPress={() => editDraft({ platformMode: 'this', picked: [FEEDBACK_PLATFORM] })}
        />
        <Pill
          role="radio"
          label={t('All platforms')}
          aria-checked={draft.platformMode === 'all'}
          onPress={() => editDraft({ platformMode: 'all' })}
        />
      </View>
      <View role="group" aria-label={t('Pick')} style={styles.wrap}>
        {FEEDBACK_PLATFORMS.map(({ key, label }) => (
          <Pill
            key={key}
            role="checkbox"
            label={label()}
            aria-checked={chosen.includes(key)}
            onPress={() => editDraft(togglePlatform(draft, key))}
          />
        ))}
      </View>
      {chosen.length === 0 && (
        <Text role="alert" style={styles.error}>
          {feedbackErrorMessage('platforms_invalid')}
        </Text>
      )}
    </View>
  );
}

export function ScreenshotRow() {
  const styles = useThemedStyles(feedbackStyles);
  const screenshot = useStore(formStore, (state) => state.screenshot);
  const picking = useStore(formStore, (state) => state.picking);
  if (!screenshot)
    return (
      <NimboButton
        kind="secondary"
        icon={ImagePlus}
        label={t('Add a screenshot')}
        busy={picking}
        onPress={pickScreenshot}
      />
    );
  const { mime, data, width, height, bytes } = screenshot;
  return (
    <View style={styles.line}>
      <Image aria-hidden source={{ uri: `data:${mime};base64,${data}` }} style={own.thumbnail} />
      <Text style={[styles.hint, styles.grow]}>
        {t('{width} x {height}, {round} KB', {
          width: String(width),
          height: String(height),
          round: String(Math.round(bytes / 1024)),
        })}
      </Text>
      <NimboButton
        kind="text"
        label={t('Remove screenshot')}
        onPress={() => formStore.setState({ screenshot: null })}
      />
    </View>
  );
}

export function Expander({
  label,
  isOpen,
  onPress,
  style,
}: {
  label: string;
  isOpen: boolean;
  onPress: () => void;
  style?: StyleProp<ViewStyle>;
}) {
  const styles = useThemedStyles(feedbackStyles);
  const { textSecondary } = useThemeColors();
  const Chevron = isOpen ? ChevronUp : ChevronDown;
  return (
    <Pressable role="button" aria-expanded={isOpen} hitSlop={6} onPress={onPress} style={[styles.line, style]}>
      <Text style={[styles.hint, styles.grow]}>{label}</Text>
      <Chevron size={16} color={textSecondary} />
    </Pressable>
  );
}

const own = StyleSheet.create({
  oneLine: { height: 46 },
  details: { height: 104, paddingVertical: 12, textAlignVertical: 'top' },
  thumbnail: { width: 56, height: 56, borderRadius: radius.md },
});
