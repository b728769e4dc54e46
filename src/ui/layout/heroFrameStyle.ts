import { StyleSheet } from 'react-native';

/**
 * Frame of a hero's image, under a gradient to the page's colour. The frame ends 2 pixels above the hero's lower edge:
 * if that edge is at a fraction of a pixel, a bright line of the image would otherwise show below the gradient.
 */
export const heroFrameStyle = { ...StyleSheet.absoluteFill, bottom: 2, overflow: 'hidden' } as const;
