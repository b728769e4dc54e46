// npm run text   gives the catalogues a row for every new text of the code, takes out those of texts that are gone, and
//                checks the code's use of the texts and every translation against English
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
for (const code of translatedCodes()) {
  const translation = checkTranslation(code, readTranslation(code), english);
  faults.push(...translation.faults);
  const { missing } = translation;
  if (missing.length > 0) console.log(`${code} shows ${missing.length} in English: ${missing.slice(0, 20).join(' ')}`);
}
if (faults.length > 0) {
  console.error(faults.join('\n'));
  process.exit(1);
}
