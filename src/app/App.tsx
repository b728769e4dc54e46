/*
 * Nests the providers and hosts around the navigator and starts the work that is needed once per
 * mount. Two flags carry the splash through its life: the navigator's `onReady` sets `isReady`,
 * which makes the splash leave, and the splash's `onFinish` then clears `hasSplash`, which
 * unmounts it. The splash sits outside `ScreenBoundary`, so an error page shown there doesn't
 * replace it.
 */
import { useEffect, useState } from 'react';
import { SafeAreaProvider } from 'react-native-safe-area-context';
import { useProfiles } from '#/account/ProfileProvider';
import { FeedbackHost } from '#/feedback/FeedbackHost';
import { StartupUpdatePrompt } from '#/feedback/updates/StartupUpdatePrompt';
import { LocaleBoundary } from '#/i18n/LocaleBoundary';
import { onHistoryRemoved } from '#/library/libraryEvents';
import { MediaServerSync } from '#/mediaservers/MediaServerSync';
import { PartyInviteHost } from '#/party/invites/PartyInviteHost';
import { ShareLinkHost } from '#/party/share/ShareLinkHost';
import { forgetCachedLinks } from '#/playback/linkCache';
import { initAudioDecoderCapabilities, initDvConversionCapabilities } from '#/playback/session/decoderCapabilities';
import { applyBaseOrientation, watchDeviceClass } from '#/ui/layout/deviceOrientation';
import { OverlayProvider } from '#/ui/overlay/OverlayProvider';
import { WinterHost } from '#/ui/winter/WinterHost';
import { AnimatedSplash } from './AnimatedSplash';
import { AppNavigator } from './navigation/AppNavigator';
import { ScreenBoundary } from './navigation/ScreenBoundary';
import { StoreProviders } from './providers';

export function App() {
  const [isReady, setReady] = useState(false);
  // Separate from `isReady`, because the splash must stay mounted while it leaves. With a single
  // flag it would vanish without its transition.
  const [hasSplash, setHasSplash] = useState(true);

  // The arrow function hands the result of the call to React as the effect's cleanup, here and in
  // the next effect. With braces added, a `return` would be needed too.
  useEffect(() => watchDeviceClass(), []);
  useEffect(() => onHistoryRemoved(forgetCachedLinks), []);
  useEffect(() => {
    void applyBaseOrientation();
    void initAudioDecoderCapabilities();
    void initDvConversionCapabilities();
  }, []);

  return (
    <SafeAreaProvider>
      <StoreProviders>
        <LocaleBoundary>
          {/* Catches errors in sheets and dialogs, which render outside the boundaries of their screens. */}
          <ScreenBoundary>
            <OverlayProvider>
              <AppNavigator onReady={() => setReady(true)} />
              <FeedbackHost />
              <ShareLinkHost />
              <StartupUpdatePrompt />
              <Winter />
              <MediaServerSync />
            </OverlayProvider>
            <PartyInviteHost />
          </ScreenBoundary>
        </LocaleBoundary>
        {hasSplash && <AnimatedSplash ready={isReady} onFinish={() => setHasSplash(false)} />}
      </StoreProviders>
    </SafeAreaProvider>
  );
}

/**
 * A component of its own, so that a change of profile renders this part again and not the whole of
 * `App`.
 */
function Winter() {
  const profileId = useProfiles((state) => state.activeProfile?.id ?? null);
  return <WinterHost profileId={profileId} />;
}
