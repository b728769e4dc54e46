import { useState } from 'react';
import { Pressable, StyleSheet, Text, View } from 'react-native';
import { normalizeRemoteImageUrl } from '#/cards/artwork/imageAddresses';
import { NimboImage } from '#/cards/artwork/NimboImage';
import { t } from '#/i18n/messages';
import { KinzoSwitch } from '#/ui/controls/KinzoSwitch';
import { Package } from '#/ui/icons/icons';
import { radius, spacing } from '#/ui/theme/layoutTokens';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';
import type { InstalledAddon } from '../addonTypes';
import type { AddonConsent } from '../consent/useTrackingConsents';
import { addonSubtitle } from '../links/addonCapabilities';
import { CONSENT_NEEDS_ACCOUNT, CONSENT_TOGGLE_LABEL, needsSetup } from '../protocol/addonProtocolHelpers';
import { AddonRowActions } from './AddonRowActions';
import { CapabilityChips } from './CapabilityChips';

interface AddonRowProps {
  item: InstalledAddon;
  index: number;
  count: number;
  expanded: boolean;
  offForThisProfile: boolean;
  hasMultipleProfiles: boolean;
  updating: boolean;
  /** Only set for add-ons that receive what is watched. */
  trackingConsent: AddonConsent | undefined;
  onToggleExpanded: (id: string) => void;
  onToggleEnabled: (id: string, isOn: boolean) => void;
  onToggleCapability: (id: string, capability: string) => void;
  onToggleProfile: (item: InstalledAddon, isOn: boolean) => void;
  /** `button` is the pressed element, which the screen keeps in place while the row moves. */
  onMove: (id: string, step: -1 | 1, button: unknown) => void;
  onConfigure: (item: InstalledAddon) => void;
  onUpdate: (item: InstalledAddon) => void;
  onRemove: (item: InstalledAddon) => void;
  onToggleConsent: (item: InstalledAddon, isOn: boolean) => void;
}

export function AddonRow(props: AddonRowProps) {
  const { item, index, expanded, offForThisProfile, onToggleExpanded, onToggleEnabled } = props;
  const styles = useThemedStyles(themedStyles);
  const { id, manifest, enabled } = item;
  const name = manifest.name || id;
  const subtitle = addonSubtitle(item, offForThisProfile);

  return (
    <View style={[styles.card, expanded && styles.openCard]}>
      <View style={styles.top}>
        <Pressable
          role="button"
          accessibilityHint={`${t('{name}, position {value}. {subtitle}', { name, value: String(index + 1), subtitle })}. ${t(expanded ? 'Hides the options' : 'Shows the options')}`}
          aria-expanded={expanded}
          onPress={() => onToggleExpanded(id)}
          style={({ pressed }) => [styles.main, pressed && styles.pressed]}
        >
          <View style={[styles.identity, !enabled && styles.off]}>
            <Text aria-hidden style={styles.position}>
              {index + 1}
            </Text>
            <Logo item={item} />
            <View style={styles.texts}>
              <Text numberOfLines={1} style={styles.name}>
                {name}
              </Text>
              <Text aria-hidden numberOfLines={1} style={styles.subtitle}>
                {subtitle}
              </Text>
            </View>
          </View>
        </Pressable>
        <KinzoSwitch
          label={t('Turn {name} {when, select, true {off} other {on}}', { name, when: String(enabled) })}
          value={enabled}
          onChange={(isOn) => onToggleEnabled(id, isOn)}
        />
      </View>
      {expanded && <Panel {...props} name={name} />}
    </View>
  );
}

function Logo({ item: { manifest, manifestUrl } }: { item: InstalledAddon }) {
  const styles = useThemedStyles(themedStyles);
  const { textMuted } = useThemeColors();
  const [isUnreachable, setUnreachable] = useState(false);
  const hasNone = !manifest.logo || isUnreachable;
  return (
    <View style={[styles.logo, hasNone && styles.noLogo]}>
      {hasNone && <Package size={20} color={textMuted} />}
      {manifest.logo && (
        <NimboImage
          uri={normalizeRemoteImageUrl(manifest.logo)}
          fallbackUri={manifest.logo}
          contentFit="contain"
          recyclingKey={manifestUrl}
          placeholder={false}
          onFailed={() => setUnreachable(true)}
          onLoad={() => setUnreachable(false)}
          style={StyleSheet.absoluteFill}
        />
      )}
    </View>
  );
}

function Panel({
  item,
  name,
  index,
  count,
  offForThisProfile,
  hasMultipleProfiles,
  updating,
  trackingConsent,
  ...on
}: AddonRowProps & { name: string }) {
  const styles = useThemedStyles(themedStyles);
  const { id, manifest, enabled } = item;
  // Also with a single profile if it switched the add-on off, while there were others.
  const hasProfileLine = enabled && (hasMultipleProfiles || offForThisProfile);
  return (
    <View style={styles.panel}>
      <CapabilityChips addon={item} onToggle={(capability) => on.onToggleCapability(id, capability)} />
      <AddonRowActions
        name={name}
        canMoveUp={index > 0}
        canMoveDown={index < count - 1}
        configurable={manifest.behaviorHints?.configurable === true || needsSetup(manifest)}
        updating={updating}
        onMoveUp={(event) => on.onMove(id, -1, event.currentTarget)}
        onMoveDown={(event) => on.onMove(id, 1, event.currentTarget)}
        onConfigure={() => on.onConfigure(item)}
        onUpdate={() => on.onUpdate(item)}
        onRemove={() => on.onRemove(item)}
      />
      {(trackingConsent || hasProfileLine) && (
        <View>
          {trackingConsent && (
            <View>
              <View style={styles.line}>
                <Text style={styles.lineLabel}>{t(CONSENT_TOGGLE_LABEL)}</Text>
                <KinzoSwitch
                  label={`${name}: ${t(CONSENT_TOGGLE_LABEL)}`}
                  value={trackingConsent.canConsent && trackingConsent.on === true}
                  disabled={!trackingConsent.canConsent || trackingConsent.on === undefined || trackingConsent.busy}
                  onChange={(isOn) => on.onToggleConsent(item, isOn)}
                />
              </View>
              {!trackingConsent.canConsent && (
                <Text style={[styles.subtitle, styles.note]}>{t(CONSENT_NEEDS_ACCOUNT)}</Text>
              )}
            </View>
          )}
          {hasProfileLine && (
            <View style={styles.line}>
              <Text style={styles.lineLabel}>{t('On for this profile')}</Text>
              <KinzoSwitch
                label={t('{name} on for this profile', { name })}
                value={!offForThisProfile}
                onChange={(isOn) => on.onToggleProfile(item, isOn)}
              />
            </View>
          )}
        </View>
      )}
    </View>
  );
}

const themedStyles = themed((colors) => ({
  card: {
    borderWidth: 1,
    borderColor: 'transparent',
    borderRadius: radius.lg,
    backgroundColor: colors.cardBackground,
  },
  openCard: { borderColor: colors.border },
  top: { flexDirection: 'row', alignItems: 'center', gap: 8, paddingEnd: 14 },
  main: { flex: 1, minWidth: 0, paddingVertical: 12, paddingStart: 12, paddingEnd: 4, borderRadius: radius.lg },
  pressed: { backgroundColor: 'rgba(255, 255, 255, 0.04)' },
  identity: { flexDirection: 'row', alignItems: 'center', gap: 12 },
  off: { opacity: 0.5 },
  position: {
    minWidth: 16,
    color: colors.textMuted,
    fontSize: 13,
    fontWeight: '700',
    fontVariant: ['tabular-nums'],
    textAlign: 'center',
  },
  logo: { width: 40, height: 40, borderRadius: radius.md, overflow: 'hidden' },
  noLogo: { alignItems: 'center', justifyContent: 'center', backgroundColor: colors.surfaceBackground },
  texts: { flex: 1, minWidth: 0, gap: 2 },
  name: { color: colors.text, fontSize: 15, fontWeight: '700' },
  subtitle: { color: colors.textSecondary, fontSize: 12, lineHeight: 16 },
  panel: { gap: spacing.md, paddingHorizontal: 12, paddingBottom: 12, paddingTop: 2 },
  line: { flexDirection: 'row', alignItems: 'center', gap: spacing.md, minHeight: 44, paddingEnd: 2 },
  note: { marginTop: -8, marginBottom: 6 },
  lineLabel: { flex: 1, color: colors.text, fontSize: 14, lineHeight: 19 },
}));
