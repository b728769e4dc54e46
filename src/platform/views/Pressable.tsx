import type { GestureResponderEvent, PressableProps } from 'react-native';
import { Pressable as PlainPressable, View } from 'react-native-web';
import '#/platform/input/tooltips';

type PressHandler = (event: GestureResponderEvent) => void;

/** Ignores the release after a long press, which would otherwise tap whatever has opened under the finger. */
function ignoreLifting() {
  const over = new AbortController();
  const { signal } = over;
  const lift = (event: TouchEvent) => {
    // If the touch has scrolled, it can't be cancelled, but no click follows either.
    if (event.cancelable) event.preventDefault();
    over.abort();
  };
  addEventListener('touchend', lift, { capture: true, passive: false, signal });
  // Stops waiting after a cancelled long press, or one by mouse or key, since no `touchend` follows.
  for (const end of ['touchcancel', 'mouseup', 'keyup'])
    addEventListener(end, () => over.abort(), { capture: true, signal });
}

const asLongPress = (
  onLongPress: PressHandler,
  { disabled, onPressOut, dataSet }: PressableProps & { dataSet?: object },
): object => ({
  // With this attribute, `presses.ts` doesn't click the control after a long press.
  dataSet: { ...dataSet, hasLongPress: '' },
  onContextMenu(event: GestureResponderEvent) {
    // A long press by pen fires `contextmenu` too. react-native-web has called `preventDefault` on that one already. The
    // event of a finger never gets here, see `presses.ts`.
    if (disabled || event.defaultPrevented) return;
    event.preventDefault();
    onLongPress(event);
    // Ends effects that last as long as the press.
    onPressOut?.(event);
  },
});

/**
 * Adds `hitSlop`, which react-native-web lacks: an invisible child extends over the edges and takes the presses. A
 * right click and the Menu key count as a long press.
 */
export function Pressable({ hitSlop, children, onLongPress, ...props }: PressableProps) {
  const pressable: PressableProps = onLongPress
    ? {
        ...props,
        onLongPress: (event) => {
          ignoreLifting();
          onLongPress(event);
        },
        ...asLongPress(onLongPress, props),
      }
    : props;
  if (!hitSlop) return <PlainPressable {...pressable}>{children}</PlainPressable>;
  const insets =
    typeof hitSlop === 'number' ? { top: hitSlop, right: hitSlop, bottom: hitSlop, left: hitSlop } : hitSlop;
  const area = (
    <View
      style={{
        position: 'absolute',
        top: -(insets.top ?? 0),
        right: -(insets.right ?? 0),
        bottom: -(insets.bottom ?? 0),
        left: -(insets.left ?? 0),
      }}
    />
  );
  return (
    <PlainPressable {...pressable}>
      {typeof children === 'function' ? (
        (state) => (
          <>
            {area}
            {children(state)}
          </>
        )
      ) : (
        <>
          {area}
          {children}
        </>
      )}
    </PlainPressable>
  );
}
