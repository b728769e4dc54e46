/** Also removes invisible characters around the address, which are easily copied with it. */
export const trimEmail = (text: string): string => text.match(/[^\s\p{Cc}\p{Cf}](?:.*[^\s\p{Cc}\p{Cf}])?/su)?.[0] ?? '';
