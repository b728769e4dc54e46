import {
  autoSubtitleMayChoose,
  type OnlineSearchResults,
  type SubtitleChoice,
  type SubtitleSelection,
  savedLanguage,
} from '../choice/subtitleChoice';
import {
  decideStartSubtitle,
  type SubtitleDecisionInput,
  subtitleDecisionBreadcrumb,
  subtitleDecisionInput,
} from '../choice/subtitleRanking';
import type { TrackSettings } from '../trackTypes';
import { createKeyedTask, onAbort } from './keyedTask';
import type { TrackServices } from './trackServices';

interface Situation extends Pick<SubtitleDecisionInput, 'embedded'> {
  online: OnlineSearchResults;
  settings: TrackSettings;
  duration: number;
  /** A subtitle in the language of the saved one, but with less dialogue. */
  partial: SubtitleSelection | undefined;
}

/** If no embedded tracks are listed within this time, an add-on's subtitle may be chosen. */
const TRACKS_WAIT_MS = 3000;

/** Chooses a subtitle unless the user has, and chooses again when a better one becomes available. */
export function createAutomaticChoice({ clock, breadcrumb, log }: TrackServices, onChange: () => void) {
  const task = createKeyedTask();
  const tracksWait = createKeyedTask();
  let areTracksMissing = false;
  let isDue = false;
  let lastBreadcrumb = '';

  function decide(choice: SubtitleChoice, situation: Situation): SubtitleChoice {
    const { embedded, online, settings, duration, partial } = situation;
    const tracks = { embedded, addons: online.choosable };
    const decideFor = (subtitleLanguage: string) =>
      decideStartSubtitle(subtitleDecisionInput(tracks, { ...settings, subtitleLanguage }, duration));
    // A full subtitle in the saved language comes first, then one in the profile's languages, then the partial one.
    const inSavedLanguage = partial && decideFor(savedLanguage(choice));
    const isFound = inSavedLanguage && inSavedLanguage.kind !== 'none' && inSavedLanguage.tier === 0;
    const decision = isFound ? inSavedLanguage : decideFor(settings.subtitleLanguage);
    const crumb = subtitleDecisionBreadcrumb(decision);
    if (crumb !== lastBreadcrumb) breadcrumb(crumb);
    lastBreadcrumb = crumb;
    if (decision.kind === 'none') return partial ? { ...choice, selection: partial, origin: 'auto' } : choice;

    const take = (selection: SubtitleSelection, info: string): SubtitleChoice => {
      log(`auto ${decision.kind} ${info} tier=${decision.tier} rule=${decision.rule} ${crumb}`);
      return { ...choice, selection, origin: 'auto' };
    };
    const { selection: now } = choice;
    if (decision.kind === 'addon') {
      const { entry, index } = decision;
      if (now.kind === 'online' && now.entry === entry) return choice;
      return take({ kind: 'online', entry }, `idx=${index} lang=${entry.languageCode}`);
    }
    const { track } = decision;
    const { id, language, frames, cues } = track;
    if (now.kind === 'embedded' && now.track.id === id) return choice;
    return take(
      { kind: 'embedded', track },
      `id=${id} lang=${language || 'und'} frames=${frames ?? '-'} cues=${cues ?? '-'}`,
    );
  }

  return {
    stop(): void {
      task.stop();
      tracksWait.stop();
      lastBreadcrumb = '';
    },
    /** Returns the updated choice. */
    follow(choice: SubtitleChoice, situation: Situation): SubtitleChoice {
      const { embedded, online, settings, duration } = situation;
      const mayChoose = autoSubtitleMayChoose(choice, online);
      const waits = embedded.length === 0 && online.entries.length > 0;
      tracksWait.run([waits], (signal) => {
        areTracksMissing = false;
        if (!waits) return;
        const endWait = clock.after(TRACKS_WAIT_MS, () => {
          areTracksMissing = true;
          onChange();
        });
        onAbort(signal, endWait);
      });
      const canChoose = mayChoose && (embedded.length > 0 || areTracksMissing);
      const preferences = [
        settings.subtitleLanguage,
        settings.secondarySubtitleLanguage,
        settings.preferHearingImpaired,
      ];
      task.run([canChoose, embedded, online.choosable, duration > 0, ...preferences], () => {
        isDue = canChoose;
      });
      if (!isDue) return choice;
      isDue = false;
      return decide(choice, situation);
    },
  };
}
