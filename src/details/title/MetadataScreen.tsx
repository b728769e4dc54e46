import { useEffect, useState } from 'react';
import { catalogService } from '#/addons/titles/catalogService';
import { useKidContentGuard } from '#/addons/titles/useKidContentGuard';
import { systemClock } from '#/core/clock';
import { backendOnline } from '#/core/requests/backendOnline';
import { storage } from '#/core/storage';
import { useStoreWhileVisible } from '#/core/useStoreWhileVisible';
import { Film } from '#/ui/icons/icons';
import { type MetadataRouteParams, useRootNavigation, useRouteParams } from '#/ui/navigation/routes';
import { useTrimBrowseChain } from '#/ui/navigation/useTrimBrowseChain';
import { FestiveScope } from '#/ui/winter/FestiveScope';
import { loadDetailsExtra } from '../about/loadDetailsExtra';
import { DetailsNotice } from '../DetailsNotice';
import { FloatingBackButton } from '../FloatingBackButton';
import { TitlePage } from './page/TitlePage';
import { TitleSkeleton } from './page/TitleSkeleton';
import { createTitleStore } from './titleStore';
import { useHeroImages } from './useHeroImages';

const MAX_TRANSITION_MS = 400;

/** A title's page. The `key` resets all state when the title changes. */
export function MetadataScreen() {
  const params = useRouteParams<'Metadata'>();
  useTrimBrowseChain();
  return <Title key={`${params.type}:${params.id}`} route={params} />;
}

/** Whether the screen transition has ended. The lower sections render only then, to keep it smooth. */
function useTransitionDone(): boolean {
  const navigation = useRootNavigation();
  const [isDone, setDone] = useState(false);
  useEffect(() => {
    const cancel = systemClock.after(MAX_TRANSITION_MS, () => setDone(true));
    const stopListening = navigation.addListener('transitionEnd', () => setDone(true));
    return () => {
      cancel();
      stopListening();
    };
  }, [navigation]);
  return isDone;
}

function Title({ route }: { route: MetadataRouteParams }) {
  const { id, type, nameOnServer } = route;
  const [{ store, open, retry }] = useState(() => {
    const services = { catalog: catalogService, loadDetailsExtra, storage, clock: systemClock, backendOnline };
    return createTitleStore(id, type, services, nameOnServer);
  });
  useEffect(() => open(), [open]);
  useKidContentGuard(id, type);
  const state = useStoreWhileVisible(store, (whole) => whole);
  const images = useHeroImages(id, type, state);
  const transitionDone = useTransitionDone();
  const { phase } = state;

  if (phase.kind === 'failed') return <DetailsNotice icon={Film} text={phase.text} onRetry={retry} />;
  return (
    <FestiveScope>
      <FloatingBackButton />
      {phase.kind === 'shown' ? (
        <TitlePage
          route={route}
          meta={phase.meta}
          topExtra={phase.topExtra}
          state={state}
          images={images}
          transitionDone={transitionDone}
        />
      ) : (
        <TitleSkeleton type={type} />
      )}
    </FestiveScope>
  );
}
