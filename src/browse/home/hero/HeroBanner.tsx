import { type ComponentRef, type ReactNode, useEffect, useRef, useState } from 'react';
import { PixelRatio, StyleSheet, useWindowDimensions, View } from 'react-native';
import { GestureDetector, usePanGesture } from 'react-native-gesture-handler';
import {
  cancelAnimation,
  type SharedValue,
  useAnimatedReaction,
  useSharedValue,
  withTiming,
} from 'react-native-reanimated';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { scheduleOnRN } from 'react-native-worklets';
import type { CatalogItem } from '#/addons/addonTypes';
import { getImdbId } from '#/cards/artwork/imageAddresses';
import type { BlurSource } from '#/cards/badges/BadgePlate';
import { cardKey } from '#/cards/rows/MediaCardComponent';
import { currentAppState, onAppStateChange } from '#/platform/device/appState';
import { isInWindow } from '#/platform/device/isInWindow';
import { isRightToLeft } from '#/platform/device/locales';
import { hasVisibleFocusWithin } from '#/platform/input/focus';
import { claimSwipes } from '#/platform/input/swipes';
import { heroFrameStyle } from '#/ui/layout/heroFrameStyle';
import { easingOf } from '#/ui/motion/easingOf';
import { mix, withAlpha } from '#/ui/theme/colors';
import { motion } from '#/ui/theme/motion';
import { themed, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { useScreenFocused } from '#/ui/winter/useScreenFocused';
import type { EnrichEntries } from './enrichCache';
import { HeroBackdrop } from './HeroBackdrop';
import { HeroInfo } from './HeroInfo';
import { heroAreaWantsPortraitArt, heroArtLookupIndices } from './heroArt';
import { HERO_TRAIL_MS, heroGeometry, heroLayerIndices, heroRelease, slideAt } from './heroLayers';
import { useBackdropWait } from './useBackdropWait';

const SETTLING = easingOf(motion.nimboEase);
const MAX_SLIDES = 8;
const SLIDE_MS = 30_000;
/** How far a finger moves before it counts as a swipe, or as scrolling the page. */
const SWIPE_START = 14;
const { durations } = motion;

interface HeroBannerProps {
  items: readonly CatalogItem[];
  onPress: (item: CatalogItem) => void;
  enrich: EnrichEntries;
  enrichPending: boolean;
  snow?: ReactNode;
}

/** The carousel of featured titles at the top of Home on phones. */
export default function HeroBanner({ items, ...banner }: HeroBannerProps) {
  const slides = items.slice(0, MAX_SLIDES);
  if (slides.length === 0) return null;
  // Remounts if the titles or their order change.
  return <Carousel key={slides.map(cardKey).join('|')} slides={slides} {...banner} />;
}

/** Whether the screen is focused and the app active. */
function useIsLive(): boolean {
  const isFocused = useScreenFocused();
  const [isActive, setActive] = useState(() => currentAppState() === 'active');
  useEffect(() => onAppStateChange((state) => setActive(state === 'active')), []);
  return isFocused && isActive;
}

interface Ring {
  /** In slides. Not wrapped: continues past the last slide and below zero. */
  position: SharedValue<number>;
  dragging: SharedValue<boolean>;
  /** True during a swipe, and whenever the carousel moves to a slide. */
  animating: SharedValue<boolean>;
}

function moveRing({ position, dragging, animating }: Ring, target: number, duration: number): void {
  'worklet';
  animating.set(true);
  position.set(
    withTiming(target, { duration, easing: SETTLING }, (isFinished) => {
      'worklet';
      if (!isFinished) return;
      dragging.set(false);
      animating.set(false);
    }),
  );
}

/** The active slide, and the previous one (`trail`) until it has faded out. */
function useShownSlides(ring: Ring, count: number) {
  const { position, dragging } = ring;
  const [shown, setShown] = useState<{ active: number; trail: number | null }>({ active: 0, trail: null });
  const [isDragged, setDragged] = useState(false);
  const show = (next: number) =>
    setShown((last) => (last.active === next ? last : { active: next, trail: last.active }));
  useAnimatedReaction(
    () => slideAt(position.get(), count),
    (next, last) => {
      if (last !== null && next !== last) scheduleOnRN(show, next);
    },
  );
  useAnimatedReaction(
    () => dragging.get(),
    (next, last) => {
      if (last !== null && next !== last) scheduleOnRN(setDragged, next);
    },
  );
  useEffect(() => {
    if (shown.trail === null) return;
    const timer = setTimeout(() => setShown(({ active }) => ({ active, trail: null })), HERO_TRAIL_MS);
    return () => clearTimeout(timer);
  }, [shown]);
  return { ...shown, isDragged };
}

interface CarouselProps extends Omit<HeroBannerProps, 'items'> {
  slides: readonly CatalogItem[];
}

function Carousel({ slides, onPress, enrich, enrichPending, snow }: CarouselProps) {
  const styles = useThemedStyles(themedStyles);
  const insets = useSafeAreaInsets();
  const { width, height: windowHeight } = useWindowDimensions();
  const { height, dragDistance, drift, overscanX, overscanY } = heroGeometry(width, windowHeight);
  const pxWidth = Math.round(width * PixelRatio.get());
  const wantsArt = heroAreaWantsPortraitArt(width, height);

  const view = useRef<ComponentRef<typeof View>>(null);
  const count = slides.length;
  const position = useSharedValue(0);
  const dragging = useSharedValue(false);
  const animating = useSharedValue(false);
  const dragStart = useSharedValue(0);
  const { active, trail, isDragged } = useShownSlides({ position, dragging, animating }, count);
  const [settledPictures, setSettledPictures] = useState<Readonly<Record<string, string>>>({});
  const isLive = useIsLive();
  const isMoving = isLive && count > 1;

  useEffect(() => claimSwipes(view.current), []);

  useEffect(() => {
    if (!isMoving) return;
    // An interrupted animation may have stopped between two slides. Completes it to the nearest one.
    const nearest = Math.round(position.get());
    if (position.get() !== nearest) moveRing({ position, dragging, animating }, nearest, durations.base);
    return () => {
      cancelAnimation(position);
      dragging.set(false);
      animating.set(false);
    };
  }, [isMoving, position, dragging, animating]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new `active` slide restarts the timer
  useEffect(() => {
    if (!isMoving) return;
    const timer = setInterval(() => {
      if (animating.get() || dragging.get() || !isInWindow(view.current) || hasVisibleFocusWithin(view.current)) return;
      moveRing({ position, dragging, animating }, Math.round(position.get()) + 1, durations.drift);
    }, SLIDE_MS);
    return () => clearInterval(timer);
  }, [isMoving, active, position, dragging, animating]);

  // The next slide is on the right, or on the left in right-to-left languages.
  const onward = isRightToLeft() ? -1 : 1;
  const swipe = usePanGesture({
    enabled: isMoving,
    activeOffsetX: [-SWIPE_START, SWIPE_START],
    failOffsetY: [-SWIPE_START, SWIPE_START],
    onActivate: () => {
      'worklet';
      cancelAnimation(position);
      dragging.set(true);
      animating.set(true);
      dragStart.set(position.get());
    },
    onUpdate: (event) => {
      'worklet';
      position.set(dragStart.get() - (onward * event.translationX) / dragDistance);
    },
    onDeactivate: (event) => {
      'worklet';
      const { target, counts } = heroRelease(dragStart.get(), position.get(), onward * event.velocityX);
      moveRing({ position, dragging, animating }, target, counts ? durations.slow : durations.base);
    },
  });

  const frost = (uri: string): BlurSource => ({
    uri,
    width: width + 2 * overscanX,
    height: height + 2 * overscanY,
    offsetX: -overscanX,
    offsetY: -overscanY,
    anchor: view,
    strength: 0.55,
  });
  const lookups = heroArtLookupIndices(count, active);
  // Here rather than in each slide, so that the slides don't wait one after the other.
  const awaitsBackdrop = useBackdropWait(enrichPending);

  return (
    <GestureDetector gesture={swipe} touchAction="pan-y">
      <View ref={view} style={[styles.banner, { width, height }]}>
        <View style={styles.frame}>
          {heroLayerIndices(count, active, { trail, dragging: isDragged }).map((index) => {
            const item = slides[index]!;
            const imdbId = getImdbId(item);
            return (
              <HeroBackdrop
                key={cardKey(item)}
                item={item}
                index={index}
                len={count}
                position={position}
                drift={onward * drift}
                overscanX={overscanX}
                overscanY={overscanY}
                wantsArt={wantsArt}
                lookup={lookups.includes(index)}
                isActive={index === active}
                pxWidth={pxWidth}
                onSettled={(key, uri) =>
                  setSettledPictures((last) => (last[key] === uri ? last : { ...last, [key]: uri }))
                }
                enrichEntry={imdbId ? enrich[imdbId] : undefined}
                awaitsBackdrop={awaitsBackdrop}
              />
            );
          })}
        </View>
        <View style={[StyleSheet.absoluteFill, styles.vignette]} />
        {snow}
        <HeroInfo
          item={slides[active] ?? slides[0]!}
          insets={insets}
          onPress={onPress}
          enrich={enrich}
          enrichPending={enrichPending}
          frost={frost}
          settledPictures={settledPictures}
        />
      </View>
    </GestureDetector>
  );
}

type Stop = readonly [opacity: number, place: string];

const gradient = (color: string, direction: string, stops: readonly Stop[]) =>
  `linear-gradient(to ${direction}, ${stops.map(([opacity, place]) => `${withAlpha(color, opacity)} ${place}`).join(', ')})`;

/** Keeps the status bar and the texts legible, and fades the image into the page below. */
const vignette = (color: string) =>
  [
    gradient(color, 'bottom', [
      [0.6, '0px'],
      [0, '130px'],
    ]),
    gradient(color, 'bottom', [
      [0, '16%'],
      [0.42, '46%'],
      [0.8, '68%'],
      [0.96, '86%'],
      [1, '100%'],
    ]),
    ...['right', 'left'].map((side) =>
      gradient(color, side, [
        [0.5, '0%'],
        [0.22, '8%'],
        [0.06, '14.4%'],
        [0, '20%'],
      ]),
    ),
  ].join(', ');

const themedStyles = themed((colors) => ({
  banner: { overflow: 'hidden' },
  // The placeholder's colour, until an image has loaded.
  frame: { ...heroFrameStyle, backgroundColor: mix('#ffffff', colors.rootBackground, 0.05) },
  vignette: { backgroundImage: vignette(colors.rootBackground), pointerEvents: 'none' },
}));
