import { autoSubtitleMayChoose, type SubtitleChoice, type SubtitleSelection } from '../choice/subtitleChoice';
import {
  decideStartSubtitle,
  type SubtitleOffer,
  subtitleDecisionBreadcrumb,
  subtitleOffer,
} from '../choice/subtitleRanking';
import type { TrackSettings } from '../trackTypes';
import { createKeyedTask, onAbort } from './keyedTask';
import type { TrackServices } from './trackServices';

interface Situation extends Pick<SubtitleOffer, 'embedded' | 'addons'> {
  settings: TrackSettings;
  duration: number;
  isSearchFinished: boolean;
}

/** The video's own tracks get this long to be listed before an add-on's subtitle is taken without them. */
const TRACKS_WAIT_MS = 3000;

/** Picks a subtitle while the viewer has not, and again when something better comes on offer. */
export function createAutomaticChoice({ clock, breadcrumb, log }: TrackServices, onChange: () => void) {
  const task = createKeyedTask();
  let isDue = false;
  let lastBreadcrumb = '';

  function decide(choice: SubtitleChoice, { embedded, addons, settings, duration }: Situation): SubtitleChoice {
    const decision = decideStartSubtitle(subtitleOffer({ embedded, addons }, settings, duration));
    const crumb = subtitleDecisionBreadcrumb(decision);
    if (crumb !== lastBreadcrumb) breadcrumb(crumb);
    lastBreadcrumb = crumb;
    if (decision.kind === 'none') return choice;

    const take = (selection: SubtitleSelection, facts: string): SubtitleChoice => {
      log(`auto ${decision.kind} ${facts} tier=${decision.tier} rule=${decision.rule} ${crumb}`);
      return { ...choice, selection, origin: 'auto' };
    };
    const { selection: now } = choice;
    if (decision.kind === 'addon') {
      const { entry, index } = decision;
      if (now.kind === 'online' && now.entry === entry) return choice;
      return take({ kind: 'online', entry }, `idx=${index} lang=${entry.languageCode}`);
    }
    const { id, language, frames, cues } = decision.track;
    if (now.kind === 'embedded' && now.id === id) return choice;
    return take(
      { kind: 'embedded', id },
      `id=${id} lang=${language || 'und'} frames=${frames ?? '-'} cues=${cues ?? '-'}`,
    );
  }

  return {
    stop(): void {
      task.stop();
      lastBreadcrumb = '';
    },
    /** The choice as it is to be now. */
    follow(choice: SubtitleChoice, situation: Situation): SubtitleChoice {
      const { embedded, addons, settings } = situation;
      const mayChoose =
        autoSubtitleMayChoose(choice, situation.isSearchFinished) && embedded.length + addons.length > 0;
      const preferences = [
        settings.subtitleLanguage,
        settings.secondarySubtitleLanguage,
        settings.preferHearingImpaired,
      ];
      task.run([mayChoose, embedded, addons, ...preferences], (signal) => {
        isDue = mayChoose && embedded.length > 0;
        if (!mayChoose || isDue) return;
        const endWait = clock.after(TRACKS_WAIT_MS, () => {
          isDue = true;
          onChange();
        });
        onAbort(signal, endWait);
      });
      if (!isDue) return choice;
      isDue = false;
      return decide(choice, situation);
    },
  };
}
