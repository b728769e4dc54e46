/**
 * Accessible name for a control whose label is longer than its visible text. Prepends that text if the label lacks it,
 * because voice-control users say what they see.
 */
export const accessibleLabel = (shown: string, label: string): string =>
  label.toLowerCase().includes(shown.toLowerCase()) ? label : `${shown}, ${label}`;
