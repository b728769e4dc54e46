/**
 * The name of a control that shows one text and has a fuller label. Whoever steers by voice says what they see, so the
 * shown words go first where the label lacks them, as it may in any language.
 */
export const labelWith = (shown: string, label: string): string =>
  label.toLowerCase().includes(shown.toLowerCase()) ? label : `${shown}, ${label}`;
