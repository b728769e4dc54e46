import { useOverlayQueue } from '#/ui/overlay/openOverlays';
import { IdeasBoard } from './board/IdeasBoard';
import { useFeedbackUi } from './feedbackUi';
import { FeedbackForm } from './reports/FeedbackForm';
import { FixedCardSheet } from './reports/FixedCardSheet';
import { MyReports } from './reports/MyReports';

export function FeedbackOverlays({ onPlayer, signedIn }: { onPlayer: boolean; signedIn: boolean }) {
  const { form, reportsOpen, boardOpen, card } = useFeedbackUi();
  const showsCard = useOverlayQueue(card.kind !== 'none' && !onPlayer && !form && !reportsOpen && !boardOpen);
  return (
    <>
      <FeedbackForm request={form} />
      <MyReports visible={reportsOpen} />
      <IdeasBoard visible={boardOpen} signedIn={signedIn} />
      <FixedCardSheet card={card} visible={showsCard} />
    </>
  );
}
