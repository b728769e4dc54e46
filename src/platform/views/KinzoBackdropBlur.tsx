import { useEffect, useRef } from 'react';

interface KinzoBackdropBlurProps {
  /** The `id` of the view to blur, which is somewhere behind this one. */
  sourceNativeId: string;
  /** Strength of the blur: its standard deviation in pixels. */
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

/** The visible part of `view` relative to `frame`, clipped by its ancestors, and its effective opacity. */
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
 * Without a GPU, a frame with the blur takes about five times as long. If frames are slow, the blur is hidden while its
 * view moves. After a minute it is tried again, since the computer may only have been busy.
 */
const SLOW_FRAME_MS = 40;
const RETRY_MS = 60_000;
let slowUntil = 0;

/**
 * `backdrop-filter` only sees content up to the nearest ancestor with an opacity, and every overlay has one. So the
 * blur is a separate element right above the source, which follows the view's position.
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
    const isPaused = isMoving && performance.now() < slowUntil;
    const wanted = {
      left: `${left}px`,
      top: `${top}px`,
      width: `${width}px`,
      height: `${height}px`,
      borderRadius: radius,
      opacity: String(opacity),
      display: opacity < 0.004 || width === 0 || height === 0 || isPaused ? 'none' : 'block',
    };
    Object.assign(pane.style, wanted);
  };

  // The observer notices styles that scripts set, but not CSS animations. Those are followed frame by frame.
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
      if (slowFrames > 1) slowUntil = now + RETRY_MS;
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

/** Fills its parent with a live, blurred copy of what is behind it. Undefined if the browser doesn't support that. */
export const KinzoBackdropBlur = supported ? BackdropBlurView : undefined;
