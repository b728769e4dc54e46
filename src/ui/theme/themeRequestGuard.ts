import { type ResolvedTheme, sameThemeScope, type ThemeScope } from './themeCache';

interface ThemeTicket extends ThemeScope {
  generation: number;
  sequence: number;
}

/**
 * Decides which answers about the theme count. The newest revision wins, whenever its request began; of two answers
 * with the same revision the later request wins; and an answer for an earlier profile never counts.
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

  /** Null while there is nobody whose theme could be asked for. */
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
