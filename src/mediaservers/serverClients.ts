/** An intro, recap or the like, in the server's own words. A second has ten million ticks. */
export interface MediaSegment {
  Type: string;
  StartTicks: number;
  EndTicks: number;
}

export interface MediaServerClient {
  mediaSegments(itemId: string): Promise<MediaSegment[]>;
}

/** Null unless the server is among the profile's active ones and this device is signed in to it. */
export function clientForEntry(_entryId: string): MediaServerClient | null {
  return null;
}
