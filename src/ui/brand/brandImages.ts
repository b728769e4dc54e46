import { appIconArt, type BrandColors, launchArt, markArt, wordmarkArt } from '#/assets/brandArt';
import { THEME_CATALOG } from '#/ui/theme/palettes';
import { WINTER_PALETTE } from '../winter/winterLogic';
import { type AppIconId, WINTER_APP_ICON } from './appIcons';

type BrandPicture = 'wordmark' | 'mark' | 'launch' | 'icon';

const artists = { wordmark: wordmarkArt, mark: markArt, launch: launchArt, icon: appIconArt };
const drawn = new Map<string, { uri: string }>();

/** A brand image in the colours of a theme or of winter, as an image source. */
export function brandImage(picture: BrandPicture, look: AppIconId): { uri: string } {
  const key = `${picture} ${look}`;
  let source = drawn.get(key);
  if (!source) {
    const winter = look === WINTER_APP_ICON;
    const colors: BrandColors = winter ? WINTER_PALETTE : THEME_CATALOG[look];
    source = { uri: `data:image/svg+xml,${encodeURIComponent(artists[picture](colors, { winter }))}` };
    drawn.set(key, source);
  }
  return source;
}
