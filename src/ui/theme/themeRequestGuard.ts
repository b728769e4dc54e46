import { type ResolvedTheme, sameThemeScope, type ThemeScope } from './themeCache';

interface ThemeTicket extends ThemeScope {
  generation: number;
  sequence: number;
}

/**
 * Decides which theme responses apply. The highest revision wins, regardless of request order. With equal revisions,
 * the later request wins. Responses for a previous profile are dropped.
 */
export class ThemeRequestGuard {
  scope: ThemeScope | null = null;
  private generation = 0;
  private sequence = 0;
  private appliedSequence = -1;
  private revision = -1;

  select(scope: ThemeScope | null, revision = -1): void {
    if (sameThemeScope(scope, this.scope)) return;
    this.scope = scope;
    this.generation += 1;
    this.revision = revision;
    this.appliedSequence = -1;
  }

  /** Returns the ticket for a new request, or null if there is no profile to request a theme for. */
  begin(): ThemeTicket | null {
    if (!this.scope) return null;
    this.sequence += 1;
    return { ...this.scope, generation: this.generation, sequence: this.sequence };
  }

  isCurrent(ticket: ThemeTicket): boolean {
    return sameThemeScope(ticket, this.scope) && ticket.generation === this.generation;
  }

  accept(ticket: ThemeTicket, profileId: string, theme: ResolvedTheme): boolean {
    if (!this.isCurrent(ticket) || profileId !== ticket.profileId) return false;
    if (theme.revision < this.revision) return false;
    if (theme.revision === this.revision && ticket.sequence <= this.appliedSequence) return false;
    this.revision = theme.revision;
    this.appliedSequence = Math.max(this.appliedSequence, ticket.sequence);
    return true;
  }
}
