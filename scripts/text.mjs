// npm run text -- <room> "<text>"   adds an English text to src/i18n/en/<room>.json and prints its id
// npm run text -- --check           checks the code's use of the texts, and every translation against English
// npm run text -- --tidy            takes out the texts that nothing shows, and puts the translations in order
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { root } from './prepare.mjs';
import { addEnglish, readEnglish, readTranslation, tidyCatalogs, translatedCodes } from './texts/catalogs.mjs';
import { checkTranslation } from './texts/translationRules.mjs';
import { unusedIds, usageFaults } from './texts/usage.mjs';

function check() {
  const english = readEnglish();
  const faults = usageFaults(english);
  for (const id of unusedIds(english)) faults.push(`nothing shows ${id}: npm run text -- --tidy takes it out`);
  for (const code of translatedCodes()) {
    const translation = checkTranslation(code, readTranslation(code), english);
    faults.push(...translation.faults);
    const { missing } = translation;
    if (missing.length > 0)
      console.log(`${code} shows ${missing.length} in English: ${missing.slice(0, 20).join(' ')}`);
  }
  if (faults.length > 0) {
    console.error(faults.join('\n'));
    process.exit(1);
  }
}

const [first, ...rest] = process.argv.slice(2);
if (first === '--check') check();
else if (first === '--tidy') tidyCatalogs(unusedIds(readEnglish()));
else if (first && rest.length === 1 && existsSync(join(root, 'src', first))) console.log(addEnglish(first, rest[0]));
else {
  console.error('Usage: npm run text -- <room> "<text>" | --check | --tidy');
  process.exit(2);
}
