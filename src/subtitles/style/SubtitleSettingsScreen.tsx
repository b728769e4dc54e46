import { type ReactNode, useState } from 'react';
import { Image, Pressable, ScrollView, StyleSheet, Text, useWindowDimensions, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import previewPicture from '#/assets/subtitle-preview/film.jpg';
import {
  formatSubtitlePercent,
  SUBTITLE_BACKGROUND_OPACITY_RANGE,
  SUBTITLE_TEXT_OPACITY_RANGE,
  type SubtitleStyle,
  subtitleEdgeHasThickness,
} from '#/core/settings/values/subtitleStyle';
import { t } from '#/i18n/messages';
import { focusInsets } from '#/platform/views/viewStyles';
import { NimboButton } from '#/ui/controls/NimboButton';
import { SegmentedPills } from '#/ui/controls/SegmentedPills';
import { ChoiceSheet } from '#/ui/dialogs/ChoiceSheet';
import { ChevronRight } from '#/ui/icons/icons';
import { BackButton } from '#/ui/navigation/BackButton';
import { SettingsGroup } from '#/ui/settingRows/SettingsGroup';
import { radius, spacing } from '#/ui/theme/layoutTokens';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { LiveSubtitleLayer } from './SubtitleLayer';
import { SubtitleLayoutSliders } from './SubtitleLayoutSliders';
import { SubtitleSlider } from './SubtitleSlider';
import { SubtitleSwatches } from './SubtitleSwatches';
import { createSubtitleDraftStore } from './subtitleDraft';
import {
  type StyleOption,
  SUBTITLE_SAMPLE_CUE,
  subtitleBackgroundOptions,
  subtitleEdgeOptions,
  subtitleEdgeThicknessOptions,
  subtitleFontOptions,
} from './subtitleStyleOptions';
import { usePhoneSubtitle } from './usePhoneSubtitle';

const WIDEST_COLUMN = 760;
const BACK_SIZE = 40;
/** Maximum height of the preview as a share of the window's, since it stays visible while the rest scrolls. */
const MAX_PREVIEW_SHARE = 0.4;

/** Settings for the look of subtitles, with a preview in the player's aspect ratio. */
export function SubtitleSettingsScreen() {
  const styles = useThemedStyles(themedStyles);
  const insets = useSafeAreaInsets();
  const { width, height } = useWindowDimensions();
  const { style: stored, layout, setStyle, setLayout, reset } = usePhoneSubtitle();
  const [draft] = useState(createSubtitleDraftStore);
  const [dragged, setDragged] = useState<Partial<SubtitleStyle>>();

  const style = { ...stored, ...dragged };
  const column = { width: Math.min(width, WIDEST_COLUMN), alignSelf: 'center' } as const;
  const shape = Math.max(width, height) / Math.min(width, height);
  const previewWidth = Math.round(Math.min(column.width - 2 * spacing.xl, height * MAX_PREVIEW_SHARE * shape));
  const previewHeight = Math.round(previewWidth / shape);

  const opacity = (field: 'textOpacity' | 'backgroundOpacity') => ({
    value: Math.round(style[field] * 100),
    format: formatSubtitlePercent,
    onChange: (percent: number) => setDragged({ [field]: percent / 100 }),
    onCancel: () => setDragged(undefined),
    onCommit: (percent: number) => {
      setDragged(undefined);
      setStyle({ [field]: percent / 100 });
    },
  });
  const pills = (field: 'edgeThickness' | 'backgroundStyle') => ({
    dense: true,
    value: style[field],
    commitOnPress: () => true,
    onChange: (value: string) => setStyle({ [field]: value }),
  });

  return (
    <View style={[styles.screen, { paddingTop: insets.top }]}>
      <View style={[styles.header, column]}>
        <BackButton label={t('Back')} hitSlop={12} />
        <Text role="heading" style={styles.title}>
          {t('Subtitles')}
        </Text>
      </View>
      <ScrollView
        showsVerticalScrollIndicator={false}
        stickyHeaderIndices={[0]}
        // Elements that get the keyboard focus scroll to below the preview, not behind it.
        style={focusInsets({ top: previewHeight + 3 * spacing.sm })}
        contentContainerStyle={[column, { paddingBottom: insets.bottom + 40 }]}
      >
        <View style={styles.previewPlace}>
          <View
            role="img"
            aria-label={t('Preview')}
            style={[styles.preview, { width: previewWidth, height: previewHeight }]}
          >
            <Image source={{ uri: previewPicture }} fadeDuration={0} style={StyleSheet.absoluteFill} />
            <LiveSubtitleLayer store={draft} cue={SUBTITLE_SAMPLE_CUE()} style={style} layout={layout} />
          </View>
        </View>
        <SettingsGroup title={t('Size and position')}>
          <Field>
            <SubtitleLayoutSliders store={draft} layout={layout} onSave={setLayout} />
          </Field>
        </SettingsGroup>
        <SettingsGroup title={t('Text')}>
          <StyleChoice
            label={t('Font')}
            options={subtitleFontOptions(style.fontFamily)}
            value={style.fontFamily}
            onChoose={(fontFamily) => setStyle({ fontFamily })}
          />
          <View style={styles.divider} />
          <Field label={t('Text color')}>
            <SubtitleSwatches
              label={t('Text color')}
              value={style.textColor}
              onSelect={(textColor) => setStyle({ textColor })}
            />
            <SubtitleSlider label={t('Text opacity')} range={SUBTITLE_TEXT_OPACITY_RANGE} {...opacity('textOpacity')} />
          </Field>
          <View style={styles.divider} />
          <StyleChoice
            label={t('Outline')}
            options={subtitleEdgeOptions()}
            value={style.edgeStyle}
            onChoose={(edgeStyle) => setStyle({ edgeStyle })}
          />
          {subtitleEdgeHasThickness(style.edgeStyle) && (
            <View style={styles.underRow}>
              <SegmentedPills
                aria-label={t('Outline thickness')}
                options={subtitleEdgeThicknessOptions()}
                {...pills('edgeThickness')}
              />
            </View>
          )}
        </SettingsGroup>
        <SettingsGroup title={t('Background')}>
          <Field>
            <SegmentedPills
              aria-label={t('Background')}
              options={subtitleBackgroundOptions()}
              scrollWhenCrowded
              {...pills('backgroundStyle')}
            />
          </Field>
          {style.backgroundStyle !== 'none' && (
            <>
              <View style={styles.divider} />
              <Field label={t('Background color')}>
                <SubtitleSwatches
                  label={t('Background color')}
                  value={style.backgroundColor}
                  onSelect={(backgroundColor) => setStyle({ backgroundColor })}
                />
                <SubtitleSlider
                  label={t('Background opacity')}
                  range={SUBTITLE_BACKGROUND_OPACITY_RANGE}
                  {...opacity('backgroundOpacity')}
                />
              </Field>
            </>
          )}
        </SettingsGroup>
        <NimboButton kind="secondary" label={t('Reset to default')} onPress={reset} style={styles.reset} />
      </ScrollView>
    </View>
  );
}

function Field({ label, children }: { label?: string; children: ReactNode }) {
  const styles = useThemedStyles(themedStyles);
  return (
    <View style={styles.field}>
      {label !== undefined && <Text style={styles.label}>{label}</Text>}
      {children}
    </View>
  );
}

interface StyleChoiceProps<Value extends string> {
  label: string;
  options: readonly StyleOption<Value>[];
  value: Value;
  onChoose: (value: Value) => void;
}

/** Shows the chosen option, and opens a sheet with all of them. */
function StyleChoice<Value extends string>({ label, options, value, onChoose }: StyleChoiceProps<Value>) {
  const styles = useThemedStyles(themedStyles);
  const { textMuted } = useThemeColors();
  const choices = options.map((option) => ({ id: option.value, label: option.label }));
  return (
    <ChoiceSheet title={label} options={choices} selectedId={value} onChoose={onChoose}>
      {(open) => (
        <Pressable role="button" onPress={open} style={({ pressed }) => [styles.row, pressed && styles.pressed]}>
          <Text style={styles.label}>{label}</Text>
          <Text numberOfLines={1} style={styles.chosen}>
            {options.find((option) => option.value === value)?.label ?? value}
          </Text>
          <ChevronRight size={16} strokeWidth={1.5} color={textMuted} />
        </Pressable>
      )}
    </ChoiceSheet>
  );
}

const themedStyles = themed((colors) => ({
  screen: { flex: 1, backgroundColor: colors.darkBackground },
  header: { flexDirection: 'row', alignItems: 'center', paddingTop: spacing.lg, paddingHorizontal: spacing.xl },
  title: { flex: 1, marginEnd: BACK_SIZE, color: colors.text, fontSize: 20, fontWeight: '800', textAlign: 'center' },
  previewPlace: { alignItems: 'center', paddingVertical: spacing.sm, backgroundColor: colors.darkBackground },
  preview: { borderRadius: radius.xl, backgroundColor: colors.black, overflow: 'hidden' },
  field: { gap: spacing.md, paddingVertical: 14, paddingHorizontal: spacing.lg },
  row: { flexDirection: 'row', alignItems: 'center', gap: 6, minHeight: 56, paddingHorizontal: spacing.lg },
  underRow: { paddingHorizontal: spacing.lg, paddingBottom: 14 },
  pressed: { opacity: 0.7 },
  label: { color: colors.text, fontSize: 15, fontWeight: '600' },
  chosen: { flexShrink: 1, marginStart: 'auto', color: colors.textSecondary, fontSize: 13 },
  divider: { height: StyleSheet.hairlineWidth, marginStart: spacing.lg, backgroundColor: 'rgba(255, 255, 255, 0.06)' },
  reset: { marginTop: spacing.xxl, marginHorizontal: spacing.xl },
}));
