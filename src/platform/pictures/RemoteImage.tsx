import { type ComponentRef, use, useEffectEvent, useLayoutEffect, useRef } from 'react';
import { type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import { pictureUrl } from '#/platform/storage/files';
import { isRightToLeft } from '../device/locales';
import { createListeners, type Unsubscribe } from '../subscription';
import { elementOf } from '../views/elementOf';
import { type ScreenVisibility, ScreenVisibilityContext } from '../views/navigation/screenVisibility';
import { NO_HOVER_EFFECT } from '../views/viewStyles';
import { loadWhileVisible } from './loadWhileVisible';
import { watchNearWindow } from './nearWindow';

export interface ImageLoadEvent {
  /** The picture's URL, and its own size in pixels. */
  source: { url: string; width: number; height: number };
}

export interface RemoteImageProps {
  uri: string | undefined;
  style?: StyleProp<ViewStyle>;
  contentFit?: 'cover' | 'contain' | 'fill';
  /** Alignment of a picture that doesn't fill its view. */
  contentPosition?: 'center' | 'start bottom';
  /** Fade-in duration in milliseconds, for pictures that take a while to load. */
  transition?: number;
  /**
   * Identifies what the picture shows. While it stays the same, the previous picture is visible until the next one has
   * loaded.
   */
  recyclingKey?: string;
  priority?: 'low' | 'normal' | 'high';
  /** The blur's standard deviation in pixels. */
  blurRadius?: number;
  /**
   * Called when loading is deferred because the view is far off screen or its screen is hidden. `onRequest` follows.
   */
  onWaiting?: () => void;
  onRequest?: () => void;
  onLoad?: (event: ImageLoadEvent) => void;
  onError?: () => void;
  /** Without a label, screen readers skip the picture. */
  'aria-label'?: string;
}

/** A picture that loads this fast was cached, and appears without a fade. */
const CACHED_MS = 60;

/** Emits the URL of each picture that a view begins to show. */
const shown = createListeners<[string]>('Pictures');

/**
 * A picture from the network or the downloads. Its `img` elements are managed outside React: a screen shows dozens of
 * pictures, and loading one must not re-render anything.
 */
export function RemoteImage({
  uri,
  style,
  contentFit = 'cover',
  contentPosition = 'center',
  transition = 0,
  recyclingKey,
  priority = 'normal',
  blurRadius = 0,
  onWaiting,
  onRequest,
  onLoad,
  onError,
  'aria-label': label,
}: RemoteImageProps) {
  const ref = useRef<ComponentRef<typeof View>>(null);
  const visibility = use(ScreenVisibilityContext);
  const shownKey = useRef(recyclingKey);
  const waits = useEffectEvent(() => onWaiting?.());
  const requested = useEffectEvent(() => onRequest?.());
  const failed = useEffectEvent(() => onError?.());
  const loaded = useEffectEvent((url: string, picture: HTMLImageElement) =>
    onLoad?.({ source: { url, width: picture.naturalWidth, height: picture.naturalHeight } }),
  );
  const fadeTime = useEffectEvent(() => transition);

  useLayoutEffect(() => {
    const stage = elementOf(ref.current);
    const isSameTitle = shownKey.current === recyclingKey;
    shownKey.current = recyclingKey;
    for (const old of picturesOf(stage)) {
      if (!uri || !isSameTitle || !old.dataset.shown) old.remove();
    }
    if (!uri) return;

    const picture = createPicture(blurRadius);
    const arrive = (waited: number) => {
      if (picture.dataset.shown) return;
      picture.dataset.shown = uri;
      shown.emit(uri);
      loaded(uri, picture);
      picture.style.opacity = '1';
      const removeOlder = () => {
        while (picture.previousSibling) picture.previousSibling.remove();
      };
      const duration = waited < CACHED_MS ? 0 : fadeTime();
      if (duration === 0) removeOlder();
      else picture.animate({ opacity: [0, 1] }, { duration, easing: 'ease-out' }).onfinish = removeOlder;
    };
    let endLoading: Unsubscribe = () => {};
    const request = () => {
      const askedAt = performance.now();
      // A single pixel is how some hosts say that they have no picture.
      picture.onload = () =>
        picture.naturalWidth === 1 && picture.naturalHeight === 1 ? failed() : arrive(performance.now() - askedAt);
      picture.onerror = () => failed();
      picture.fetchPriority = priority === 'normal' ? 'auto' : priority;
      endLoading = loadWhileVisible(picture, pictureUrl(uri), visibility, {
        onRequest: requested,
        onWaiting: waits,
      });
      stage.append(picture);
      // A cached picture appears in this frame, without waiting for its `load` event.
      if (picture.complete && picture.naturalWidth > 1) arrive(0);
    };

    const forget = watchNearWindow(stage, { onNear: request, onFar: waits });
    return () => {
      forget();
      picture.onload = null;
      picture.onerror = null;
      endLoading();
    };
  }, [uri, recyclingKey, priority, blurRadius, visibility]);

  const objectPosition = contentPosition === 'center' ? 'center' : `${isRightToLeft() ? 'right' : 'left'} bottom`;
  return (
    <View
      ref={ref}
      role={label ? 'img' : undefined}
      aria-label={label}
      // A growing logo would lose its edges.
      {...(contentFit === 'contain' && NO_HOVER_EFFECT)}
      style={[styles.stage, { objectFit: contentFit, objectPosition } as ViewStyle, style]}
    />
  );
}

// `pointer-events: none` lets a long press open the card's menu instead of the browser's image menu.
const PICTURE_STYLE =
  'position:absolute;inset:0;width:100%;height:100%;opacity:0;object-fit:inherit;object-position:inherit;pointer-events:none';

function createPicture(blurRadius: number): HTMLImageElement {
  const picture = document.createElement('img');
  picture.alt = '';
  picture.decoding = 'async';
  picture.style.cssText = PICTURE_STYLE;
  if (blurRadius > 0) {
    // The blur fades out towards the picture's edges, so these are placed outside the view.
    const size = `calc(100% + ${4 * blurRadius}px)`;
    Object.assign(picture.style, { inset: `${-2 * blurRadius}px`, width: size, height: size });
    picture.style.filter = `blur(${blurRadius}px)`;
    // Safari blurs only the visible part, and darkens its edges, unless the picture has its own compositing layer.
    // Other browsers would blur such a layer again in every frame.
    if (navigator.vendor.startsWith('Apple')) picture.style.willChange = 'transform';
  }
  return picture;
}

/**
 * Loads a picture before any view requests it. The returned function cancels that. Call it when a view does: if the host
 * is silent, the browser would join the view's retry to this request.
 */
export const prefetchPicture = (uri: string, visibility: ScreenVisibility): Unsubscribe =>
  loadWhileVisible(new Image(), pictureUrl(uri), visibility);

/** Calls `run` as soon as any view shows the picture. */
export function whenShown(uri: string, run: () => void): Unsubscribe {
  if (document.querySelector(`img[data-shown="${CSS.escape(uri)}"]`)) {
    run();
    return () => {};
  }
  const stop = shown.add((other) => {
    if (other !== uri) return;
    stop();
    run();
  });
  return stop;
}

const styles = StyleSheet.create({ stage: { overflow: 'hidden' } });

const picturesOf = (stage: HTMLElement) => [...stage.children] as HTMLImageElement[];
