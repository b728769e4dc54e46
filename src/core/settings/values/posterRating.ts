/** The rating for a poster card's badge, or null for no badge. */
export function posterBadgeRating(rating: number | null | undefined, enabled: boolean | undefined): number | null {
  return enabled && typeof rating === 'number' && Number.isFinite(rating) && rating > 0 ? rating : null;
}
