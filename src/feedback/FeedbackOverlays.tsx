import { useState } from 'react';
import { useHasOpenOverlay } from '#/ui/overlay/OverlayPortal';
import { IdeasBoard } from './board/IdeasBoard';
import { useFeedbackUi } from './feedbackUi';
import { FeedbackForm } from './reports/FeedbackForm';
import { FixedCardSheet } from './reports/FixedCardSheet';
import { MyReports } from './reports/MyReports';

export function FeedbackOverlays({ onPlayer, signedIn }: { onPlayer: boolean; signedIn: boolean }) {
  const { form, reportsOpen, boardOpen, card } = useFeedbackUi();
  // News slides in only where nothing else waits for an answer, not under a finger that is about to give it.
  const isFree = !useHasOpenOverlay();
  const isWanted = card.kind !== 'none' && !onPlayer && !form && !reportsOpen && !boardOpen;
  const [isShown, setShown] = useState(false);
  if (isShown ? !isWanted : isWanted && isFree) setShown(!isShown);
  return (
    <>
      <FeedbackForm request={form} />
      <MyReports visible={reportsOpen} />
      <IdeasBoard visible={boardOpen} signedIn={signedIn} />
      <FixedCardSheet card={card} visible={isShown && isWanted} />
    </>
  );
}
