interface StartFailure {
  started: boolean;
  httpStatus?: number | null | undefined;
  contentTypeClass?: string | null | undefined;
}

/** A link is dead when it is refused, gone, or answers with a page. A server that is only busy may recover. */
export function isDeadLinkAtStart({ started, httpStatus, contentTypeClass }: StartFailure): boolean {
  if (started) return false;
  const status = httpStatus ?? 0;
  if ([401, 403, 404, 410].includes(status)) return true;
  if ((status >= 500 && status <= 599) || status === 408 || status === 429) return false;
  return ['html', 'json', 'text'].includes(contentTypeClass?.toLowerCase() ?? '');
}
