import { useEffect, useRef } from 'react';

interface KinzoBackdropBlurProps {
  /** The id of the view to blur, which lies somewhere beneath this one. */
  sourceNativeId: string;
  /** The strength: the blur's standard deviation in units. */
  sigma: number;
}

interface Placement {
  left: number;
  top: number;
  width: number;
  height: number;
  radius: string;
  opacity: number;
}

/** Where the view shows on the screen: its own bounds, cut by its clipping ancestors, and how faded all of it is. */
function placementOf(view: HTMLElement, frame: HTMLElement): Placement {
  const own = view.getBoundingClientRect();
  let { left, top, right, bottom } = own;
  let radius = '0';
  let opacity = 1;
  for (let element: HTMLElement | null = view; element && element !== frame; element = element.parentElement) {
    const style = getComputedStyle(element);
    opacity *= Number(style.opacity);
    if (style.visibility === 'hidden') opacity = 0;
    if (element === view || style.overflow === 'visible') continue;
    const clip = element.getBoundingClientRect();
    const scale = element.offsetWidth > 0 ? clip.width / element.offsetWidth : 1;
    if (radius === '0' && clip.left >= left - 2 && clip.right <= right + 2) {
      const corners = [
        style.borderTopLeftRadius,
        style.borderTopRightRadius,
        style.borderBottomRightRadius,
        style.borderBottomLeftRadius,
      ];
      radius = corners.map((corner) => `${Number.parseFloat(corner) * scale}px`).join(' ');
    }
    left = Math.max(left, clip.left);
    top = Math.max(top, clip.top);
    right = Math.min(right, clip.right);
    bottom = Math.min(bottom, clip.bottom);
  }
  const origin = frame.getBoundingClientRect();
  return {
    left: left - origin.left,
    top: top - origin.top,
    width: Math.max(0, right - left),
    height: Math.max(0, bottom - top),
    radius,
    opacity,
  };
}

/**
 * Where the screen is drawn without a graphics processor, one blurred frame takes as long as five plain ones. There
 * the blur waits until what carries it has come to rest. A machine that was merely busy is asked again later.
 */
const SLOW_FRAME_MS = 40;
const ASK_AGAIN_MS = 60_000;
let slowUntil = 0;

/**
 * The browser blurs what lies beneath an element only up to the nearest faded ancestor, and every overlay is one.
 * So the blur is drawn right above the source itself, where nothing is faded, and follows the view from there.
 */
function followView(view: HTMLElement, source: HTMLElement, sigma: number): () => void {
  const frame = source.parentElement;
  if (!frame || source.contains(view)) {
    view.style.backdropFilter = `blur(${sigma}px)`;
    return () => void view.style.removeProperty('backdrop-filter');
  }
  const pane = document.createElement('div');
  pane.setAttribute('aria-hidden', 'true');
  Object.assign(pane.style, { position: 'absolute', zIndex: '0', pointerEvents: 'none' });
  pane.style.backdropFilter = `blur(${sigma}px)`;

  let isMoving = false;
  const place = () => {
    if (source.nextSibling !== pane) source.after(pane);
    const { left, top, width, height, radius, opacity } = placementOf(view, frame);
    const waits = isMoving && performance.now() < slowUntil;
    const wanted = {
      left: `${left}px`,
      top: `${top}px`,
      width: `${width}px`,
      height: `${height}px`,
      borderRadius: radius,
      opacity: String(opacity),
      display: opacity < 0.004 || width === 0 || height === 0 || waits ? 'none' : 'block',
    };
    Object.assign(pane.style, wanted);
  };

  // Styles written by scripts are seen before the same frame is painted; declared animations are followed frame by frame.
  const styles = new MutationObserver(place);
  const ancestors: HTMLElement[] = [];
  for (let element: HTMLElement | null = view; element && element !== frame; element = element.parentElement) {
    ancestors.push(element);
    styles.observe(element, { attributes: true, attributeFilter: ['style', 'class'] });
  }
  let running = 0;
  let slowFrames = 0;
  const followAnimations = (lastFrame?: number) => {
    cancelAnimationFrame(running);
    isMoving = ancestors.some((element) => element.getAnimations().some((one) => one.playState === 'running'));
    place();
    if (!isMoving) return;
    running = requestAnimationFrame((now) => {
      slowFrames = lastFrame && now - lastFrame > SLOW_FRAME_MS ? slowFrames + 1 : 0;
      if (slowFrames > 1) slowUntil = now + ASK_AGAIN_MS;
      followAnimations(now);
    });
  };
  const onStart = (event: Event) => {
    if (event.target instanceof HTMLElement && ancestors.includes(event.target)) followAnimations();
  };
  const sizes = new ResizeObserver(place);
  sizes.observe(view);
  sizes.observe(frame);
  const ends = new AbortController();
  for (const name of ['transitionrun', 'animationstart', 'transitionend', 'animationend']) {
    document.addEventListener(name, onStart, { capture: true, signal: ends.signal });
  }
  document.addEventListener('scroll', place, { capture: true, passive: true, signal: ends.signal });
  followAnimations();
  return () => {
    ends.abort();
    styles.disconnect();
    sizes.disconnect();
    cancelAnimationFrame(running);
    pane.remove();
  };
}

function BackdropBlurView({ sourceNativeId, sigma }: KinzoBackdropBlurProps) {
  const ref = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const source = document.getElementById(sourceNativeId);
    return source && ref.current ? followView(ref.current, source, sigma) : undefined;
  }, [sourceNativeId, sigma]);
  return <div ref={ref} style={{ position: 'absolute', inset: 0, pointerEvents: 'none' }} />;
}

const supported = typeof CSS !== 'undefined' && CSS.supports('backdrop-filter', 'blur(1px)');

/**
 * Fills its parent with a live, blurred copy of another view as it lies beneath; undefined where the device can't.
 */
export const KinzoBackdropBlur = supported ? BackdropBlurView : undefined;
