import type { ContentfulStatusCode } from 'hono/utils/http-status';

/** What the backend says when it refuses, by the key under which the app finds the text in the user's language. */
const texts = {
  aKidsProfileCanTSet:
    "A kids profile can't set, change or remove the parental PIN. Switch to a grown-up profile first.",
  aProfileWithThatNameAlready: 'A profile with that name already exists',
  aValid6DigitCodeIs: 'A valid 6-digit code is required',
  cannotDeleteTheMainProfile: 'Cannot delete the main profile',
  currentPinOrAccountPasswordIs: 'Current PIN or account password is required',
  emailAlreadyRegistered: 'Email already registered',
  incorrectPassword: 'Incorrect password',
  internalServerError: 'Internal server error',
  invalidEmailOrPassword: 'Invalid email or password',
  invalidImdbId: 'Invalid IMDb ID',
  invalidOrExpiredRefreshToken: 'Invalid or expired refresh token',
  invalidOrExpiredVerificationCode: 'Invalid or expired verification code',
  invalidRefreshToken: 'Invalid refresh token',
  invalidToken: 'Invalid token',
  itemNotInLibrary: 'Item not in library',
  itemsMustBeANonEmpty: 'Items must be a non-empty list',
  mediatypeMustBeMovieOrSeries: "mediaType must be 'movie' or 'series'",
  noAuthenticationTokenProvided: 'No authentication token provided',
  noUpdatesProvided: 'No updates provided',
  notFound: 'Not found',
  onlyTheMainProfileCanManage: 'Only the main profile can manage kids profiles',
  passwordIsRequiredToDeleteYour: 'Password is required to delete your account',
  personNotFound: 'Person not found',
  pinMustBeExactly4Digits: 'PIN must be exactly 4 digits',
  profileNameIsRequired: 'Profile name is required',
  profileNameMustBe50Characters: 'Profile name must be 50 characters or less',
  profileNotFound: 'Profile not found',
  refreshTokenReuseDetected: 'Refresh token reuse detected',
  requestBodyTooLarge: 'Request body too large',
  seriesHistoryRequiresSeasonAndEpisode: 'Series history requires season and episode',
  sessionRevoked: 'Session revoked',
  thatAccountPasswordIsIncorrect: 'That account password is incorrect',
  theMainProfileCannotBeA: 'The main profile cannot be a kids profile',
  tokenHasExpired: 'Token has expired',
  tooManyRequestsPleaseTryAgain: 'Too many requests. Please try again later.',
  typeDeleteToConfirmYouReally: 'Type DELETE to confirm you really want to delete your account',
  typeMustBeMovieOrSeries: "type must be 'movie' or 'series'",
  unsupportedExportFormatUseCsvJson: "Unsupported export format. Use 'csv', 'json' or 'mal'.",
  usernameAlreadyTaken: 'Username already taken',
} as const;

export type RefusalKey = keyof typeof texts;

/** Thrown by a route; the caller gets it as the answer. */
export class Refusal extends Error {
  constructor(
    readonly status: ContentfulStatusCode,
    readonly body: Record<string, unknown>,
    readonly headers: Record<string, string> = {},
  ) {
    super(String(body.error));
  }
}

export function refusal(status: ContentfulStatusCode, key: RefusalKey, more: Record<string, unknown> = {}): Refusal {
  return new Refusal(status, {
    success: false,
    error: texts[key],
    message: texts[key],
    messageKey: `api.errors.${key}`,
    ...more,
  });
}

/** For input that only a faulty client sends: no user reads it in another language. `field` names what was wrong. */
export function invalid(field: string, text: string): Refusal {
  return new Refusal(422, { success: false, error: text, message: text, details: [{ field, message: text }] });
}
