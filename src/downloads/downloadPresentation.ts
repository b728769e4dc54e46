export function knownEpisodeTitle(video: {
  name?: string | null | undefined;
  title?: string | null | undefined;
}): string | undefined {
  return video.name?.trim() || video.title?.trim() || undefined;
}
