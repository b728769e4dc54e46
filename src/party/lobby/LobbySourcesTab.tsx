import { useState } from 'react';
import { ScrollView, StyleSheet, Text, View } from 'react-native';
import { useAddons } from '#/addons/AddonProvider';
import type { AddonStream } from '#/addons/addonTypes';
import { hasStreamSource } from '#/addons/streams/streamAvailability';
import { useSettings } from '#/core/settings/SettingsProvider';
import { customBadgesFor } from '#/core/settings/values/badgeRules';
import { useStoreWhileVisible } from '#/core/useStoreWhileVisible';
import { t } from '#/i18n/messages';
import { useMediaServers } from '#/mediaservers/useMediaServers';
import { CustomBadge } from '#/sources/badges/FormatBadges';
import { NoResultsBlock, NoStreamSourceState } from '#/sources/list/EmptyStates';
import { SourceRow } from '#/sources/list/SourceRow';
import { SourcesRefreshButton } from '#/sources/list/SourcesRefreshButton';
import { p2pService } from '#/sources/p2p/p2pService';
import { scanEndMessage, streamScanEnd } from '#/sources/search/scanRules';
import { NimboButton } from '#/ui/controls/NimboButton';
import { AlertTriangle, Crown } from '#/ui/icons/icons';
import { NimboIn } from '#/ui/motion/NimboIn';
import { NimboSkeleton } from '#/ui/motion/skeletons';
import { radius, spacing } from '#/ui/theme/layoutTokens';
import { useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { partyStyles } from '../controls/partyStyles';
import { WarningBanner } from '../controls/WarningBanner';
import { useWatchParty } from '../WatchPartyProvider';
import { hostCardEyebrow, lobbyCurrentPill, sourceMatchLine } from '../watchPartySetup';
import { LOBBY_SOURCES_PAGE, shownCandidates, sourcePlayability, torrentPlayability } from './lobbyCandidates';
import type { LobbyProbeState } from './lobbySelection';
import type { LobbySourcesStore } from './lobbySourcesStore';

export function LobbySourcesTab({ sources }: { sources: LobbySourcesStore }) {
  const shared = useThemedStyles(partyStyles);
  const { candidates, selected, probe, loading, failures, room } = useStoreWhileVisible(
    sources.store,
    (state) => state,
  );
  const hasAddons = useAddons((addons) => hasStreamSource(addons.activeAddons));
  const { activeServers } = useMediaServers();
  const canSearch = hasAddons || activeServers.length > 0;
  const [count, setCount] = useState(LOBBY_SOURCES_PAGE);
  const shown = shownCandidates(candidates, count, selected?.key);
  const hiddenSourceCount = candidates.length - shown.length;
  const isEmpty = shown.length === 0 && !loading;

  return (
    <View style={[shared.fill, shared.stack]}>
      <ScrollView tabIndex={0} showsVerticalScrollIndicator={false} contentContainerStyle={shared.stack}>
        <NimboIn style={[shared.card, styles.hostCard]}>
          <HostSourceCard isHost={room.isHost} probe={probe} />
        </NimboIn>
        <NimboIn index={4} style={[shared.line, styles.heading]}>
          <Text role="heading" aria-level={2} style={[shared.caption, shared.fill]}>
            {room.isHost ? t('Pick your source') : t('Your sources')}
          </Text>
          {shown.length > 0 && failures.length > 0 && (
            <SourcesRefreshButton spinning={loading} onPress={sources.retry} />
          )}
        </NimboIn>
        {shown.length === 0 && loading && [0, 1, 2].map((index) => <NimboSkeleton key={index} height={64} />)}
        {isEmpty && !canSearch && <NoStreamSourceState compact />}
        {isEmpty && canSearch && (
          <NoResultsBlock
            compact
            title={t('Nothing to play')}
            message={scanEndMessage(streamScanEnd(0, failures, true))!}
            onRetry={sources.retry}
          />
        )}
        {shown.map(({ key, stream, matched }) => (
          <LobbySourceRowView
            key={key}
            id={key}
            stream={stream}
            matched={matched}
            hostMatchable={room.hostToken !== null}
            probe={key === selected?.key ? probe : null}
            onPick={sources.pick}
          />
        ))}
        {hiddenSourceCount > 0 && (
          <NimboButton
            kind="secondary"
            label={t('Show more sources ({hiddenSourceCount})', { hiddenSourceCount })}
            onPress={() => setCount(count + LOBBY_SOURCES_PAGE)}
          />
        )}
      </ScrollView>
      {probe === 'unavailable' && (
        <WarningBanner text={t('That source could not be reached. Pick another to get ready.')} />
      )}
    </View>
  );
}

function HostSourceCard({ isHost, probe }: { isHost: boolean; probe: LobbyProbeState }) {
  const shared = useThemedStyles(partyStyles);
  const { primary, warning } = useThemeColors();
  const source = useWatchParty((party) => party.hostSource);
  const badgeRuleset = useSettings(({ settings }) => settings.badgeRuleset);
  if (!source) {
    return (
      <Text style={shared.note}>
        {isHost ? t('Pick a source below. It becomes the one everyone matches.') : t('Host is choosing a source…')}
      </Text>
    );
  }
  const [Mark, color] = isHost && probe === 'unavailable' ? [AlertTriangle, warning] : [Crown, primary];
  const badges = source.tags ? customBadgesFor(source.tags, badgeRuleset) : null;
  return (
    <>
      <View style={shared.line}>
        <Mark size={14} color={color} />
        <Text style={[shared.caption, { color }]}>{hostCardEyebrow(isHost, probe)}</Text>
      </View>
      {badges && (
        <View style={shared.wrap}>
          {badges.map((rule, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: imported rules may share an id
            <CustomBadge key={index} rule={rule} />
          ))}
        </View>
      )}
      {!badges && !!source.tags && (
        <Text numberOfLines={2} style={shared.name}>
          {source.tags}
        </Text>
      )}
      {!isHost && (
        <Text style={shared.note}>
          {source.matchable
            ? t('Tip: installing the same addon the host is using makes the exact source appear in your list.')
            : t("Host's source can't be matched exactly. You will be roughly in sync.")}
        </Text>
      )}
    </>
  );
}

interface LobbySourceRowProps {
  id: string;
  stream: AddonStream;
  matched: boolean;
  hostMatchable: boolean;
  /** Whether the selected source can be reached. Null for all other rows. */
  probe: LobbyProbeState | null;
  onPick: (id: string) => void;
}

function LobbySourceRowView({ id, stream, matched, hostMatchable, probe, onPick }: LobbySourceRowProps) {
  const shared = useThemedStyles(partyStyles);
  const badgeRuleset = useSettings(({ settings }) => settings.badgeRuleset);
  const isPlayable = useStoreWhileVisible(
    p2pService.store,
    (p2p) => sourcePlayability(stream, torrentPlayability(p2p)) !== 'none',
  );
  const matchLine = sourceMatchLine(matched, hostMatchable);
  const pill = lobbyCurrentPill(probe ?? 'idle');
  return (
    <SourceRow
      stream={stream}
      index={0}
      onPress={() => onPick(id)}
      isCurrent={probe !== null}
      currentLabel={pill.label}
      currentTone={pill.tone}
      badgeRuleset={badgeRuleset}
      hidePlay
      footer={
        (matchLine !== undefined || !isPlayable) && (
          <View style={[shared.wrap, styles.footer]}>
            {matchLine !== undefined && <Text style={[shared.note, matched && styles.matched]}>{matchLine}</Text>}
            {!isPlayable && <Text style={shared.note}>{t('not playable here')}</Text>}
          </View>
        )
      }
    />
  );
}

const styles = StyleSheet.create({
  hostCard: { gap: spacing.xs },
  heading: { marginTop: spacing.sm },
  footer: { marginTop: 6 },
  matched: {
    paddingHorizontal: spacing.sm,
    borderRadius: radius.lg,
    backgroundColor: 'rgba(34, 197, 94, 0.16)',
    color: '#4ade80',
    fontSize: 11,
    fontWeight: '700',
  },
});
