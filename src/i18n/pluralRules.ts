/** Some script engines format numbers and dates but can't choose a plural. English is all that the app needs then. */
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
