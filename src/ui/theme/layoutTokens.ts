/** Corner radii. `full` makes a pill or a circle. */
export const radius = { xs: 4, sm: 6, md: 8, lg: 14, xl: 20, full: 9999 } as const;

export const spacing = { xs: 4, sm: 8, md: 12, lg: 16, xl: 20, xxl: 24 } as const;
