/** Example rules to paste under "Custom badges". Colours with eight digits begin with their alpha value. */
export const BADGE_RULES = {
  filters: [
    { name: 'Ultra HD', pattern: '(?i)\\b(?:2160p|4k)\\b', tagColor: '#FF2FD08A', textColor: '#FF04130C' },
    { name: 'From disc', pattern: '\\b(?:blu-?ray|remux)\\b', tagColor: '#FF5EA8FF', tagStyle: 'outlined' },
    {
      name: 'Surround',
      pattern: '^(?=.*[57]\\.1)(?!.*\\bcam\\b)',
      tagColor: '#33B08CFF',
      tagStyle: 'filled and bordered',
    },
  ],
};
