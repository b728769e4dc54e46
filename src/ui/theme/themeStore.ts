import { createStore } from 'zustand/vanilla';
import { storage } from '#/core/storage';
import { t } from '#/i18n/messages';
import type { Unsubscribe } from '#/platform/subscription';
import {
  parseThemeResponse,
  type ResolvedTheme,
  readCachedResolvedTheme,
  readThemeScope,
  sameThemeScope,
  THEME_SCOPE_KEYS,
  themeForLaunch,
  writeCachedResolvedTheme,
} from './themeCache';
import { THEME_CATALOG_VERSION, type ThemeId } from './themeIds';
import { ThemeRequestGuard } from './themeRequestGuard';

/** Requests the profile's theme, or changes it if `themeId` is given. Returns the response's `data`. */
export type ThemeRequest = (profileId: string, themeId: ThemeId | undefined, signal: AbortSignal) => Promise<unknown>;

interface ThemeState {
  theme: ResolvedTheme;
  setThemeId(themeId: ThemeId): Promise<void>;
  refreshTheme(): void;
}

/**
 * The active profile's theme. The theme provider is outside the account and profile providers, so the store reads the
 * profile from the key-value storage. A change applies only once the backend has confirmed it.
 */
export function createThemeStore(request: ThemeRequest) {
  const guard = new ThemeRequestGuard();
  const inFlight = new Set<AbortController>();

  function selectScope(): ResolvedTheme {
    const scope = readThemeScope();
    const cached = readCachedResolvedTheme(scope);
    guard.select(scope, cached?.revision);
    return themeForLaunch(cached);
  }

  function abortRequests(): void {
    for (const controller of inFlight) controller.abort();
    inFlight.clear();
  }

  function scopeChanged(): boolean {
    return !sameThemeScope(readThemeScope(), guard.scope);
  }

  function followScope(): void {
    if (!scopeChanged()) return;
    const theme = selectScope();
    abortRequests();
    store.setState({ theme });
  }

  async function exchange(themeId?: ThemeId): Promise<void> {
    followScope();
    const ticket = guard.begin();
    if (!ticket) {
      if (themeId === undefined) return;
      throw new Error(t('Sign in and select a profile to change themes.'));
    }
    const controller = new AbortController();
    inFlight.add(controller);
    try {
      const data = (await request(ticket.profileId, themeId, controller.signal)) as
        | { profileId?: unknown; theme?: unknown }
        | null
        | undefined;
      followScope();
      const theme = parseThemeResponse(data?.theme);
      if (!theme || data?.profileId !== ticket.profileId) {
        throw new Error(t('The theme response could not be verified. Please try again.'));
      }
      if (!guard.isCurrent(ticket)) throw new Error(t('Your active profile changed. Please try again.'));
      if (!guard.accept(ticket, ticket.profileId, theme)) return;
      const { userId, profileId } = ticket;
      writeCachedResolvedTheme({ userId, profileId, ...theme, catalogVersion: THEME_CATALOG_VERSION });
      store.setState({ theme });
    } finally {
      inFlight.delete(controller);
    }
  }

  function refreshTheme(): void {
    // If the request fails, the current theme stays, and the next refresh tries again.
    exchange().catch(() => {});
  }

  const store = createStore<ThemeState>(() => ({ theme: selectScope(), setThemeId: exchange, refreshTheme }));

  /** Reloads the theme whenever the account or profile changes. Returns a function that stops this. */
  function connect(): Unsubscribe {
    const end = storage.onChange((key) => {
      if (THEME_SCOPE_KEYS.includes(key) && scopeChanged()) refreshTheme();
    });
    refreshTheme();
    return () => {
      end();
      guard.select(null);
      abortRequests();
    };
  }

  return { store, connect };
}
