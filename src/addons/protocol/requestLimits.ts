export const MAX_ANSWER_BYTES = 5_242_880;
export const APP_HEADERS = { 'User-Agent': 'Kinzo/2.0' };
