import { StyleSheet } from 'react-native';

/**
 * What a hero's picture stands in, beneath a gradient that ends in the page's colour. It stops short of the hero's lower
 * edge: where that lies between two of the display's pixels, a bright line of the picture would show below the gradient.
 */
export const heroFrame = { ...StyleSheet.absoluteFill, bottom: 2, overflow: 'hidden' } as const;
