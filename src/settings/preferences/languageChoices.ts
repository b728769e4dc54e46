import { t } from '#/i18n/messages';
import { SUBTITLE_LANGUAGES } from '#/subtitles/languages/subtitleLanguages';
import type { Icon } from '#/ui/icons/drawnIcon';
import type { Choices } from '../settingControls';

/** Without regional variants, since the setting is about a whole language. */
const PICKER_LANGUAGES = SUBTITLE_LANGUAGES.filter(({ family }) => !family).map(({ iso1, name, nativeName }) => ({
  code: iso1,
  name: name === nativeName ? name : `${name} (${nativeName})`,
}));

export const languageChoices = (title: string, icon: Icon): Choices<string> => ({
  title,
  subtitle: t('Kinzo picks this language automatically whenever a stream offers it.'),
  options: PICKER_LANGUAGES.map(({ code, name }) => ({ id: code, label: name, value: code.toUpperCase(), icon })),
});
