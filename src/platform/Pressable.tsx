import type { PressableProps } from 'react-native';
import { Pressable as PlainPressable, View } from 'react-native-web';

/** The toolkit's pressable knows no `hitSlop`. Here an unseen child stands out over its edges and takes the presses. */
export function Pressable({ hitSlop, children, ...pressable }: PressableProps) {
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
