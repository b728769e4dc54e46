import type { PressableProps } from 'react-native';
import { Pressable as PlainPressable, View } from 'react-native-web';

/** A finger that has held on is still to be lifted, and that is no tap on whatever has opened beneath it. */
function ignoreLifting() {
  const over = new AbortController();
  const { signal } = over;
  const lift = (event: TouchEvent) => {
    event.preventDefault();
    over.abort();
  };
  addEventListener('touchend', lift, { capture: true, passive: false, signal });
  // Or it was a mouse or a key.
  for (const end of ['touchcancel', 'mouseup', 'keyup'])
    addEventListener(end, () => over.abort(), { capture: true, signal });
}

/** The toolkit's pressable knows no `hitSlop`. Here an unseen child stands out over its edges and takes the presses. */
export function Pressable({ hitSlop, children, onLongPress, ...props }: PressableProps) {
  const pressable: PressableProps = onLongPress
    ? {
        ...props,
        onLongPress: (event) => {
          ignoreLifting();
          onLongPress(event);
        },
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
