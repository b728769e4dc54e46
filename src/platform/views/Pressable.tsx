import type { GestureResponderEvent, PressableProps } from 'react-native';
import { Pressable as PlainPressable, View } from 'react-native-web';
import '#/platform/input/tooltips';

type PressHandler = (event: GestureResponderEvent) => void;

/** A finger that has held on is still to be lifted, and that is no tap on whatever has opened beneath it. */
function ignoreLifting() {
  const over = new AbortController();
  const { signal } = over;
  const lift = (event: TouchEvent) => {
    // After it has scrolled, no tap follows that could be refused.
    if (event.cancelable) event.preventDefault();
    over.abort();
  };
  addEventListener('touchend', lift, { capture: true, passive: false, signal });
  // Or it was a mouse or a key.
  for (const end of ['touchcancel', 'mouseup', 'keyup'])
    addEventListener(end, () => over.abort(), { capture: true, signal });
}

const asLongPress = (onLongPress: PressHandler, { disabled, onPressOut }: PressableProps): object => ({
  onContextMenu(event: GestureResponderEvent) {
    // A finger that holds on asks for the browser's menu too, and the toolkit has refused that already.
    if (disabled || event.defaultPrevented) return;
    event.preventDefault();
    onLongPress(event);
    // What lasts as long as the press must end.
    onPressOut?.(event);
  },
});

/**
 * The toolkit's pressable knows no `hitSlop`. Here an unseen child stands out over its edges and takes the presses.
 * A right click and the Menu key count as a long press.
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
  const reach =
    typeof hitSlop === 'number' ? { top: hitSlop, right: hitSlop, bottom: hitSlop, left: hitSlop } : hitSlop;
  const area = (
    <View
      style={{
        position: 'absolute',
        top: -(reach.top ?? 0),
        right: -(reach.right ?? 0),
        bottom: -(reach.bottom ?? 0),
        left: -(reach.left ?? 0),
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
