// npm run text: adds new texts in the code to the catalogues, removes unused ones, and checks the use of texts in the
// code and all translations.
import { readEnglish, readTranslation, translatedCodes, updateCatalogs } from './texts/catalogs.mjs';
import { sourceFiles, textCalls, textsOf } from './texts/textsInCode.mjs';
import { checkTranslation } from './texts/translationRules.mjs';
import { usageFaults } from './texts/usage.mjs';

const files = sourceFiles();
const { added, dropped } = updateCatalogs(files.flatMap(({ path, code }) => textsOf(textCalls(code, path))));
for (const text of added) console.log(`added: ${text}`);
for (const text of dropped) console.log(`dropped: ${text}`);

const english = readEnglish();
const faults = files.flatMap(usageFaults);
/** Language codes, grouped by their missing texts. */
const languages = new Map();
for (const code of translatedCodes()) {
  const { faults: ownFaults, missing } = checkTranslation(code, readTranslation(code), english);
  faults.push(...ownFaults);
  const key = missing.join(' ');
  languages.set(key, [...(languages.get(key) ?? []), code]);
}
languages.delete('');
for (const [missing, codes] of languages) {
  const texts = missing.split(' ').map((id) => `"${english[id].slice(0, 50)}"`);
  const others = texts.length > 5 ? ` and ${texts.length - 5} others` : '';
  console.log(`In English in ${codes.join(' ')}: ${texts.slice(0, 5).join(', ')}${others}`);
}
if (faults.length > 0) {
  console.error(faults.join('\n'));
  process.exit(1);
}
