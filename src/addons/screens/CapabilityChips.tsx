import { Pressable, Text, View } from 'react-native';
import { type Message, message, t } from '#/i18n/messages';
import { accessibleLabel } from '#/ui/controls/accessibleLabel';
import { withAlpha } from '#/ui/theme/colors';
import { radius } from '#/ui/theme/layoutTokens';
import { themed, useThemedStyles } from '#/ui/theme/useThemedStyles';
import type { AddonCapability, InstalledAddon } from '../addonTypes';
import { capabilityLabel, declaredCapabilities, isToggleableCapability } from '../links/addonCapabilities';
import { isCapabilityDisabled } from '../list/addonListOps';

const SPOKEN: Readonly<Record<AddonCapability, Message>> = {
  catalog: message('Use this addon for catalogs'),
  meta: message('Use this addon for metadata'),
  stream: message('Use this addon for sources'),
  subtitles: message('Use this addon for subtitles'),
};

interface CapabilityChipsProps {
  addon: InstalledAddon;
  onToggle: (capability: AddonCapability) => void;
}

/** An add-on's capabilities. Those that the app uses can be switched off. */
export function CapabilityChips({ addon, onToggle }: CapabilityChipsProps) {
  const styles = useThemedStyles(themedStyles);
  const names = declaredCapabilities(addon.manifest);
  if (names.length === 0) return null;
  return (
    <View style={styles.chips}>
      {names.map((name) => {
        const label = capabilityLabel(name);
        if (!isToggleableCapability(name)) {
          return (
            <View key={name} style={[styles.chip, styles.fixed]}>
              <Text style={[styles.label, styles.fixedLabel]}>{label}</Text>
            </View>
          );
        }
        const isOn = !isCapabilityDisabled(addon, name);
        return (
          <Pressable
            key={name}
            role="switch"
            aria-label={accessibleLabel(label, t(SPOKEN[name]))}
            aria-checked={isOn}
            hitSlop={{ top: 8, bottom: 8, left: 2, right: 2 }}
            onPress={() => onToggle(name)}
            style={({ pressed }) => [styles.chip, isOn ? styles.on : styles.off, pressed && styles.pressed]}
          >
            <Text style={[styles.label, isOn ? styles.onLabel : styles.offLabel]}>{label}</Text>
          </Pressable>
        );
      })}
    </View>
  );
}

const themedStyles = themed((colors) => ({
  chips: { flexDirection: 'row', flexWrap: 'wrap', columnGap: 6, rowGap: 10 },
  chip: { paddingVertical: 6, paddingHorizontal: 12, borderWidth: 1, borderRadius: radius.full },
  fixed: { opacity: 0.75, borderColor: 'transparent', backgroundColor: colors.buttonSlate },
  on: { borderColor: 'transparent', backgroundColor: withAlpha(colors.primary, 0.16) },
  off: { borderColor: colors.border },
  pressed: { opacity: 0.6 },
  label: { fontSize: 12, fontWeight: '700' },
  fixedLabel: { color: colors.textSecondary },
  onLabel: { color: colors.primary },
  offLabel: { color: colors.textMuted, textDecorationLine: 'line-through' },
}));
