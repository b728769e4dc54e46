/*
 * Draws the bar from the navigator's state: a button for each route, an indicator at the top edge
 * of the focused tab, and count badges. `tabBarGeometry` derives one tab width that both the
 * buttons and the indicator's offset use, which keeps them aligned. A press emits `tabPress`
 * before it navigates, so listeners can stop it. The navigator then passes a new `state.index`,
 * and the transitions defined near the end move the indicator and restyle the icons.
 */
import { Pressable, StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { t } from '#/i18n/messages';
import { isRightToLeft } from '#/platform/device/locales';
import { haptic } from '#/platform/input/haptics';
import type { TabBarProps } from '#/platform/views/navigation/screenTabs';
import { transition } from '#/platform/views/transitions';
import { CountBadge } from '#/ui/controls/CountBadge';
import type { Icon } from '#/ui/icons/drawnIcon';
import { Bookmark, Calendar, Circle, Home, Search, Settings } from '#/ui/icons/icons';
import { BAR_HEIGHT, FADE_HEIGHT, MIN_INSET } from '#/ui/layout/tabBarSize';
import { TABLET_UI_SCALE } from '#/ui/layout/tabletUiScale';
import { useResponsiveLayout } from '#/ui/layout/useResponsiveLayout';
import { springCurve } from '#/ui/motion/springCurve';
import { withAlpha } from '#/ui/theme/colors';
import { radius } from '#/ui/theme/layoutTokens';
import { motion } from '#/ui/theme/motion';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { CANDY_CANE_STYLE } from '#/ui/winter/candyCane';
import { useWinter } from '#/ui/winter/winterSeason';

const WIDEST_BAR = 560;
/**
 * Must match the number of routes, because tab widths come from this constant and not from
 * `state.routes`. With a sixth route the buttons would need six fifths of the row's width.
 */
const TAB_COUNT = 5;
const INDICATOR_WIDTH = 18;
const ICON_SIZE = Math.round(22 * TABLET_UI_SCALE);
/** Size of the highlight and the focus outline. `hitSlop` extends the press area to the whole tab. */
const BUTTON = { width: 64, height: 44 };
/**
 * Icons are drawn at the focused size and scaled down when unfocused, so a change of focus
 * animates a transform and not the layout. With a `TABLET_UI_SCALE` of 1, this is 20 / 22, about
 * 0.91.
 */
const UNFOCUSED_SCALE = Math.round(20 * TABLET_UI_SCALE) / ICON_SIZE;

/**
 * Keyed by route name, which can differ from the visible label: `Search` is shown as Discover and
 * `Calendar` as Releases. Labels are functions, so `t` runs at each render and not once when the
 * module loads.
 */
const LOOKS: Record<string, { label: () => string; icon: Icon }> = {
  Home: { label: () => t('Home'), icon: Home },
  Search: { label: () => t('Discover'), icon: Search },
  Library: { label: () => t('Library'), icon: Bookmark },
  Calendar: { label: () => t('Releases'), icon: Calendar },
  Settings: { label: () => t('Settings'), icon: Settings },
};

/**
 * The offset runs from the start edge of the bar and centres the indicator in its tab. A window
 * 400 wide with index 2 gives tabs of 80 and an offset of 160 + 31 = 191. A window 800 wide is
 * capped at 560, so tabs are 112 wide and index 1 gives 112 + 47 = 159.
 */
function tabBarGeometry(windowWidth: number, focusedIndex: number) {
  const barWidth = Math.min(windowWidth, WIDEST_BAR);
  const tabWidth = barWidth / TAB_COUNT;
  return { barWidth, tabWidth, indicatorOffset: tabWidth * focusedIndex + (tabWidth - INDICATOR_WIDTH) / 2 };
}

interface KinzoTabBarProps extends TabBarProps {
  /** Badge counts by route name. */
  counts?: Readonly<Record<string, number>>;
}

/** The tab bar, which floats over the bottom of the current tab's screen. */
export function KinzoTabBar({ state, navigation, counts = {} }: KinzoTabBarProps) {
  const styles = useThemedStyles(themedStyles);
  const { darkBackground } = useThemeColors();
  const { bottom } = useSafeAreaInsets();
  const { width, isLow } = useResponsiveLayout();
  const { render: isWinter } = useWinter();
  const { barWidth, tabWidth, indicatorOffset } = tabBarGeometry(width, state.index);

  // The event goes out for the focused tab as well, so listeners can react to a repeated press,
  // but only an unfocused tab leads to navigation. The emit has to come first, since
  // `defaultPrevented` is known only after the listeners have run.
  const press = (route: { key: string; name: string }, isFocused: boolean) => {
    haptic('light');
    const event = navigation.emit({ type: 'tabPress', target: route.key, canPreventDefault: true });
    if (!isFocused && !event.defaultPrevented) navigation.navigate(route.name);
  };

  // Both fades come before the row, so they are painted beneath the tabs. The indicator is
  // anchored with `start`, which is the right edge in right-to-left layouts, while `translateX`
  // isn't mirrored, so its sign is flipped there. In a low window the bottom padding is just the
  // safe area inset, without the `MIN_INSET` minimum.
  return (
    <View
      role="navigation"
      style={[styles.wrapper, isLow && styles.low, { paddingBottom: Math.max(bottom, isLow ? 0 : MIN_INSET) }]}
    >
      <View style={[styles.fade, { backgroundImage: endOfContent(darkBackground) }]} />
      <View style={[styles.fade, { backgroundImage: fadeInto(darkBackground) }]} />
      <View role="tablist" style={[styles.row, { width: barWidth }]}>
        <View
          aria-hidden
          style={[
            styles.indicator,
            isWinter && CANDY_CANE_STYLE,
            { transform: [{ translateX: isRightToLeft() ? -indicatorOffset : indicatorOffset }] },
            springing,
          ]}
        />
        {state.routes.map((route, index) => {
          const isFocused = index === state.index;
          return (
            <TabButton
              key={route.key}
              name={route.name}
              isFocused={isFocused}
              width={tabWidth}
              count={counts[route.name] ?? 0}
              onPress={() => press(route, isFocused)}
            />
          );
        })}
      </View>
    </View>
  );
}

interface TabButtonProps {
  name: string;
  isFocused: boolean;
  width: number;
  count: number;
  onPress: () => void;
}

function TabButton({ name, isFocused, width, count, onPress }: TabButtonProps) {
  const styles = useThemedStyles(themedStyles);
  const { primary, iconInactive } = useThemeColors();
  // Undefined for a route without an entry in `LOOKS`. Such a tab gets a circle as its icon and
  // its route name as its label.
  const look = LOOKS[name];
  const TabIcon = look?.icon ?? Circle;
  // Margins fill the rest of the tab, so button and margins together are as wide as the tab: at
  // 80, that is 8 + 64 + 8. In a tab narrower than 64 the margin turns negative, and the sum still
  // holds.
  const beside = (width - BUTTON.width) / 2;
  const above = (BAR_HEIGHT - BUTTON.height) / 2;
  // A count of 0 is dropped from the spoken label by `filter(Boolean)`, so it reads "Library" and
  // not "Library, 0". The press area reaches 6 beyond the row at the top and bottom. The two icon
  // scales multiply, so an unfocused icon shrinks further while pressed.
  return (
    <Pressable
      role="tab"
      aria-label={[look?.label() ?? name, count].filter(Boolean).join(', ')}
      aria-selected={isFocused}
      hitSlop={{ left: beside, right: beside, top: above + 6, bottom: above + 6 }}
      onPress={onPress}
      style={[styles.tab, BUTTON, { marginHorizontal: beside, marginVertical: above }]}
    >
      {({ pressed }) => (
        <>
          <View style={[styles.halo, { opacity: isFocused ? 1 : 0 }, easing]} />
          <View style={[{ transform: [{ scale: (isFocused ? 1 : UNFOCUSED_SCALE) * (pressed ? 0.88 : 1) }] }, easing]}>
            <TabIcon color={isFocused ? primary : iconInactive} size={ICON_SIZE} strokeWidth={3} />
          </View>
          <CountBadge count={count} style={styles.badge} />
        </>
      )}
    </Pressable>
  );
}

/** Hides the content behind the icons. Through `fadeInto` alone, white text would still be legible between them. */
const endOfContent = (ground: string) => `linear-gradient(to bottom, ${withAlpha(ground, 0)} 42%, ${ground} 56%)`;

/**
 * Reaches the full colour only at the bottom edge, so content dims gradually over the whole height
 * of the bar.
 */
const fadeInto = (color: string) =>
  `linear-gradient(to bottom, ${withAlpha(color, 0)} 0%, ${withAlpha(color, 0.72)} 45%, ${withAlpha(color, 0.97)} 78%, ${color} 100%)`;

/**
 * The result serves both as the easing and as the source of its duration, so the two change
 * together. Critical damping would be 2 × √(200 × 0.5) = 20; at 18 the indicator settles with
 * hardly any overshoot.
 */
const spring = springCurve({ damping: 18, stiffness: 200, mass: 0.5 });
const springing = transition(spring.duration, { transform: spring });
const easing = transition(200, { opacity: motion.easeOut, transform: motion.easeOut });

/**
 * The wrapper spans the full window width and `box-none` keeps it from taking touches itself, so
 * the screen beneath can be used beside the tabs. The fades ignore touches for the same reason.
 * `alignItems` centres the row once its width is capped.
 */
const themedStyles = themed((colors) => ({
  wrapper: {
    position: 'absolute',
    zIndex: 1,
    right: 0,
    bottom: 0,
    left: 0,
    alignItems: 'center',
    paddingTop: FADE_HEIGHT,
    pointerEvents: 'box-none',
  },
  low: { paddingTop: FADE_HEIGHT / 2 },
  fade: { ...StyleSheet.absoluteFill, pointerEvents: 'none' },
  row: { flexDirection: 'row', height: BAR_HEIGHT },
  indicator: {
    position: 'absolute',
    top: 0,
    start: 0,
    width: INDICATOR_WIDTH,
    height: 3,
    borderRadius: 1.5,
    overflow: 'hidden',
    backgroundColor: colors.primary,
  },
  tab: { alignItems: 'center', justifyContent: 'center', borderRadius: radius.lg },
  halo: {
    position: 'absolute',
    width: 40,
    height: 36,
    borderRadius: radius.lg,
    backgroundColor: withAlpha(colors.primary, 0.1),
  },
  badge: { position: 'absolute', top: 4, start: '50%', marginStart: 6 },
}));
