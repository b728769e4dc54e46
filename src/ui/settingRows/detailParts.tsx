/*
 * Supplies the building blocks of an account's detail page: a summary card, a red-button slot for
 * a destructive action and a closing line of text. The parts keep no state, so labels, busy flags
 * and handlers all come from the caller. The card reuses `SettingsGroup` without a heading and
 * picks its status colours from one table of tones. The styles are built once at load and shared
 * by all three parts.
 */
import type { ReactNode } from 'react';
import { Pressable, StyleSheet, Text, View } from 'react-native';
import { t } from '#/i18n/messages';
import { accessibleLabel } from '#/ui/controls/accessibleLabel';
import { NimboButton } from '#/ui/controls/NimboButton';
import { ExternalLink, LogIn, Trash2 } from '#/ui/icons/icons';
import { colors } from '#/ui/theme/colors';
import { radius } from '#/ui/theme/layoutTokens';
import { SettingsGroup } from './SettingsGroup';

/**
 * `fill` colours the pill's background, `color` its dot and text. The table must stand above
 * `styles`, which reads `TONES.muted.fill` for the logo tile while the module loads.
 */
const TONES = {
  ok: { fill: 'rgba(34,197,94,0.14)', color: '#4ade80' },
  warn: { fill: 'rgba(245,158,11,0.14)', color: '#fbbf24' },
  bad: { fill: 'rgba(239,68,68,0.14)', color: '#f87171' },
  muted: { fill: 'rgba(255,255,255,0.06)', color: colors.textSecondary },
};

/**
 * Derived from the table, so a tone added there becomes a valid `statusTone` without further
 * edits.
 */
export type StatusTone = keyof typeof TONES;

interface CardAction {
  label: string;
  onPress: () => void;
  /**
   * On the trailing button this swaps the label for "Checking…" and disables presses. For the main
   * button it is handed to `NimboButton` with the other fields.
   */
  busy?: boolean;
  /**
   * Longer wording for screen readers. The trailing button falls back to `label` if it is missing.
   */
  accessibilityLabel?: string;
  testID?: string;
}

interface DetailAccountCardProps {
  logo: ReactNode;
  name: string;
  status: string;
  /** If set, the status is shown as a pill. */
  statusTone?: StatusTone;
  /** A small button at the end of the top row. */
  trailing?: CardAction;
  /**
   * Each note is also its React key, so the texts must differ from one another.
   */
  notes?: readonly string[];
  /** The main button, with `hint` under it. */
  action?: CardAction;
  /**
   * Shown only together with `action`. Without a main button the hint is dropped.
   */
  hint?: string;
  /** Opens the account on the service's website. */
  onOpen?: () => void;
  /**
   * The link is a bare icon, so this is the only name that a screen reader gets for it. It has no
   * effect without `onOpen`.
   */
  openLabel?: string;
}

/** The first card on the page of a linked account. */
export function DetailAccountCard(props: DetailAccountCardProps) {
  const { logo, name, status, statusTone, trailing, notes = [], action, hint, onOpen, openLabel } = props;
  // Stays undefined without a `statusTone`. The status then falls back to plain note text, with
  // neither dot nor pill.
  const tone = statusTone && TONES[statusTone];
  return (
    <SettingsGroup>
      <View style={styles.section}>
        <View style={styles.top}>
          <View style={styles.logo}>{logo}</View>
          <View style={styles.names}>
            <Text numberOfLines={1} style={styles.name}>
              {name}
            </Text>
            <View role="status" style={tone && [styles.pill, { backgroundColor: tone.fill }]}>
              {tone && <View style={[styles.dot, { backgroundColor: tone.color }]} />}
              <Text numberOfLines={1} style={[styles.note, tone && [styles.pillText, { color: tone.color }]]}>
                {status}
              </Text>
            </View>
          </View>
          {trailing && (
            <Pressable
              role="button"
              aria-label={accessibleLabel(
                trailing.busy ? t('Checking…') : trailing.label,
                trailing.accessibilityLabel ?? trailing.label,
              )}
              disabled={trailing.busy}
              testID={trailing.testID}
              onPress={trailing.onPress}
              style={styles.trailing}
            >
              <Text style={styles.trailingText}>{trailing.busy ? t('Checking…') : trailing.label}</Text>
            </Pressable>
          )}
          {onOpen && (
            <Pressable role="link" aria-label={openLabel} hitSlop={10} onPress={onOpen}>
              <ExternalLink size={18} color={colors.textSecondary} />
            </Pressable>
          )}
        </View>
        {notes.map((note) => (
          <Text key={note} style={styles.note}>
            {note}
          </Text>
        ))}
      </View>
      {action && (
        <View style={[styles.section, styles.actionSection]}>
          <NimboButton icon={LogIn} {...action} />
          {hint && <Text style={[styles.note, styles.centred]}>{hint}</Text>}
        </View>
      )}
    </SettingsGroup>
  );
}

/**
 * A missing `onPress` disables the button rather than hiding it, so a caller can pass undefined
 * while the action isn't available.
 */
export function DetailDangerButton({ label, onPress }: { label: string; onPress?: (() => void) | undefined }) {
  return (
    <NimboButton
      kind="danger"
      icon={Trash2}
      label={label}
      disabled={!onPress}
      onPress={() => onPress?.()}
      style={styles.danger}
    />
  );
}

/**
 * Centred small print in the same type as the card's notes, placed outside any card.
 */
export function DetailFooter({ text }: { text: string }) {
  return <Text style={[styles.note, styles.centred, styles.footer]}>{text}</Text>;
}

/**
 * Shared by the line above the main button and the outline of the trailing button, so that the two
 * match.
 */
const HAIRLINE = 'rgba(255,255,255,0.12)';

/**
 * These styles don't follow the active theme, because `colors` holds the default theme's values.
 * That works for `white`, `text` and `textSecondary`, which `buildColors` sets to the same value
 * for every palette. A colour taken from the palette, such as `primary`, would stay the default
 * theme's here and belongs in `themed` styles instead.
 */
const styles = StyleSheet.create({
  section: { gap: 10, padding: 16 },
  actionSection: { borderTopWidth: StyleSheet.hairlineWidth, borderColor: HAIRLINE },
  top: { flexDirection: 'row', alignItems: 'center', gap: 12 },
  logo: {
    width: 42,
    height: 42,
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: radius.lg,
    backgroundColor: TONES.muted.fill,
  },
  names: { flex: 1, minWidth: 0, gap: 4 },
  name: { color: colors.white, fontSize: 16, fontWeight: '700' },
  pill: {
    flexDirection: 'row',
    alignSelf: 'flex-start',
    alignItems: 'center',
    gap: 6,
    maxWidth: '100%',
    paddingVertical: 2,
    paddingHorizontal: 9,
    borderRadius: radius.full,
  },
  dot: { width: 7, height: 7, borderRadius: radius.full },
  pillText: { flexShrink: 1, fontWeight: '600' },
  trailing: {
    minHeight: 36,
    justifyContent: 'center',
    paddingHorizontal: 14,
    borderWidth: StyleSheet.hairlineWidth,
    borderColor: HAIRLINE,
    borderRadius: radius.full,
  },
  trailingText: { color: colors.text, fontSize: 13, fontWeight: '600' },
  note: { color: colors.textSecondary, fontSize: 12, lineHeight: 17 },
  centred: { textAlign: 'center' },
  danger: { marginTop: 24, marginHorizontal: 20 },
  footer: { paddingVertical: 16, paddingHorizontal: 20 },
});
