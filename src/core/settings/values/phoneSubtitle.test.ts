/*
 * Checks how the phone's subtitle look survives older stored forms, syncing and resets. Most cases
 * start from a default appearance, change a few fields and pass it through one function, then
 * compare style and layout. The pull cases also check `needsLayoutWrite`, which tells the caller
 * to compute a layout from the pixel fields and store it.
 */
import { expect, test } from 'vitest';
import {
  applyPulledPhoneSubtitle,
  PHONE_DEFAULT_APPEARANCE,
  PHONE_LEGACY_APPEARANCE,
  type PhoneSubtitleSettings,
  phoneSubtitleLayout,
  phoneSubtitleStyle,
  phoneSubtitleWire,
  resetPhoneSubtitle,
  withPhoneSubtitleLayout,
} from './phoneSubtitle';
import { DEFAULT_SUBTITLE_STYLE } from './subtitleStyle';

/**
 * All expected percentages depend on this height: at 100 % a phone's font is 0.0533 × 411 = 21.91
 * high.
 */
const HEIGHT = 411;

test('an appearance from before subtitle styles keeps its look', () => {
  const subtitleAppearance = { ...PHONE_LEGACY_APPEARANCE, fontSize: 20 };
  // Size 20 / 21.906 gives 91.3 %, and the old bottom offset 32 / 411 gives 7.79 %.
  expect(phoneSubtitleLayout({ subtitleAppearance }, HEIGHT)).toEqual({ sizePercent: 91.3, positionPercent: 7.79 });
  expect(phoneSubtitleStyle(subtitleAppearance)).toMatchObject({
    edgeStyle: 'dropShadow',
    backgroundStyle: 'box',
    backgroundOpacity: 0.5,
    lineHeight: 1.4,
  });
});

test('only the style and the phone layout are sent', () => {
  const settings = { subtitleAppearance: PHONE_DEFAULT_APPEARANCE, subtitleLayout: { tv: { sizePercent: 90 } } };
  // Font size 17 is the old default and maps to exactly 100 %, not to the 77.6 % that the division
  // would give. The television layout is left out.
  expect(phoneSubtitleWire(settings, HEIGHT)).toEqual({
    subtitleAppearance: { ...DEFAULT_SUBTITLE_STYLE, textShadow: true },
    subtitleLayout: { phone: { fontSize: 17, bottomPosition: 32, sizePercent: 100, positionPercent: 7.79 } },
  });
});

test('a reset keeps the fields of older versions', () => {
  const subtitleAppearance = { ...PHONE_DEFAULT_APPEARANCE, edgeStyle: 'none' as const, fontSize: 20 };
  const reset = resetPhoneSubtitle({ subtitleAppearance, subtitleLayout: { phone: { fontSize: 20 } } });
  // `fontSize` is no field of the style, so spreading the default style over the appearance leaves
  // it alone.
  expect(reset.subtitleAppearance).toMatchObject({ fontSize: 20, edgeStyle: 'dropShadow', shadowEnabled: true });
  expect(reset.subtitleLayout).toEqual({ phone: { fontSize: 20, sizePercent: 100, positionPercent: 8 } });
});

test.each([
  ['only one field changes', { edgeStyle: 'outline' }, { edgeStyle: 'outline', textColor: '#FF0000' }],
  [
    'without shadow and edge style, there is no edge',
    { textShadow: false },
    { edgeStyle: 'none', shadowEnabled: false },
  ],
  ['a list is ignored', ['x'], { edgeStyle: 'dropShadow', textColor: '#FF0000' }],
])('a pulled appearance: %s', (_, pulled, expected) => {
  // Both colour fields are set, as `appearanceWithStyle` keeps `color` equal to `textColor`.
  const subtitleAppearance = { ...PHONE_DEFAULT_APPEARANCE, textColor: '#FF0000', color: '#FF0000' };
  expect(applyPulledPhoneSubtitle({ subtitleAppearance }, pulled, undefined).settings.subtitleAppearance).toMatchObject(
    expected,
  );
});

const localPhone = { sizePercent: 120, positionPercent: 10 };

// A pulled record replaces the layouts of other screens, so `pc` disappears in the first case. A
// string is no record, so there the local layouts stay. Valid numbers out of range are clamped and
// need no write: 250 becomes 200.
test.each([
  ['for a television', { tv: { sizePercent: 80 } }, { tv: { sizePercent: 80 }, phone: localPhone }, true],
  ['that is a string', 'none', { pc: { sizePercent: 70 }, phone: localPhone }, true],
  [
    'out of range',
    { phone: { sizePercent: 250, positionPercent: 12 } },
    { phone: { sizePercent: 200, positionPercent: 12 } },
    false,
  ],
])('a pulled layout %s', (_, pulled, expected, needsLayoutWrite) => {
  const settings = {
    subtitleAppearance: PHONE_DEFAULT_APPEARANCE,
    subtitleLayout: { phone: localPhone, pc: { sizePercent: 70 } },
  };
  const taken = applyPulledPhoneSubtitle(settings, undefined, pulled);
  expect(taken.settings.subtitleLayout).toEqual(expected);
  expect(taken.needsLayoutWrite).toBe(needsLayoutWrite);
});

test('pixel values from an older device become the missing layout', () => {
  const pulled = { phone: { fontSize: 24, bottomPosition: 40 } };
  const local: PhoneSubtitleSettings = { subtitleAppearance: PHONE_DEFAULT_APPEARANCE };
  const { settings, needsLayoutWrite } = applyPulledPhoneSubtitle(local, undefined, pulled);
  expect(needsLayoutWrite).toBe(true);
  // The pull copied 24 and 40 into the appearance, from which the missing percentages are
  // computed: 24 / 21.906 is 109.56 % and 40 / 411 is 9.73 %.
  const written = withPhoneSubtitleLayout(settings, phoneSubtitleLayout(settings, HEIGHT));
  expect(written.subtitleLayout?.phone).toMatchObject({ sizePercent: 109.56, positionPercent: 9.73 });
});
