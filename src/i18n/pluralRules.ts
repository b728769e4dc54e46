/** For JavaScript engines without `Intl.PluralRules`. Applies English rules to all languages. */
class EnglishPluralRules {
  static supportedLocalesOf(tags: string | string[]): string[] {
    return [tags].flat();
  }
  select(count: number): string {
    return count === 1 ? 'one' : 'other';
  }
}

export function installPluralRules(): void {
  if (typeof Intl !== 'undefined' && !Intl.PluralRules) Object.assign(Intl, { PluralRules: EnglishPluralRules });
}
