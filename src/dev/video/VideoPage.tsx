import { useRef, useState } from 'react';
import { Pressable, ScrollView, StyleSheet, Text, TextInput, View } from 'react-native';
import { KinzoExoPlayerView } from '#/platform/video/KinzoExoPlayerView';
import { KinzoMpvPlayerView } from '#/platform/video/KinzoMpvPlayerView';
import type { VideoEvents, VideoProps, VideoSource, VideoViewHandle, VideoViewProps } from '#/platform/video/videoView';
import { categorizePlayerError } from '#/playback/failures/categorizeFailure';
import { noSwitchReason } from '#/playback/failures/errorPlan';

const EVENTS: (keyof VideoEvents)[] = [
  'onLoad',
  'onProgress',
  'onBuffer',
  'onError',
  'onAudioTracks',
  'onTextTracks',
  'onBandwidthUpdate',
  'onDecoderInit',
  'onSeek',
  'onEnd',
  'onPausedByDevice',
  'onTimedText',
  'onSubtitleCueTimes',
  'onChapters',
  'onPlayerLog',
  'onAudioOutput',
];
/** Frequent events, of which only the last one is shown. */
const FREQUENT = new Set<keyof VideoEvents>(['onProgress', 'onBandwidthUpdate']);

const EXAMPLE = JSON.stringify({ source: { uri: '' }, selectedTextTrack: { type: 'disabled' } }, null, 2);

interface Line {
  id: number;
  name: keyof VideoEvents;
  payload: string;
}

/**
 * Manual tests of the video views: the engine, all props as JSON, the commands, and a log of events.
 * `&engine=mpv&props={...}` in the URL fills the fields and starts. An "engine" among the props works too. Several
 * times in the seconds field, separated by spaces, are sought in quick succession.
 */
export default function VideoPage({ query }: { query: URLSearchParams }) {
  const [engine, setEngine] = useState(query.get('engine') === 'mpv' ? 'mpv' : 'exo');
  const [props, setProps] = useState(query.get('props') ?? EXAMPLE);
  const [applied, setApplied] = useState<VideoProps | null>(() => read(query.get('props') ?? ''));
  const [time, setTime] = useState('5');
  const [lines, setLines] = useState<Line[]>([]);
  const view = useRef<VideoViewHandle>(null);

  const apply = () => {
    const next = read(props);
    // Clears the event log when the film changes.
    if (JSON.stringify(next?.source) !== JSON.stringify(applied?.source)) setLines([]);
    if (next?.engine) setEngine(next.engine);
    setApplied(next);
  };
  const seek = () => {
    for (const [index, part] of time.split(' ').entries())
      setTimeout(() => view.current?.command('seek', [Number(part)]), index * 15);
  };

  const handlers = Object.fromEntries(
    EVENTS.map((name) => [
      name,
      ({ nativeEvent }: { nativeEvent: unknown }) =>
        setLines((earlier) => {
          const payload = JSON.stringify(
            name === 'onError' ? withVerdict(nativeEvent as VideoEvents['onError']) : nativeEvent,
          );
          const kept = FREQUENT.has(name) ? earlier.filter((line) => line.name !== name) : earlier;
          return [{ id: (earlier[0]?.id ?? 0) + 1, name, payload }, ...kept].slice(0, 200);
        }),
    ]),
  ) as Partial<VideoViewProps>;
  const Player = engine === 'mpv' ? KinzoMpvPlayerView : KinzoExoPlayerView;

  return (
    <View style={styles.page}>
      <View style={styles.screen}>{applied && <Player key={engine} ref={view} {...applied} {...handlers} />}</View>
      <View style={styles.row}>
        {['exo', 'mpv'].map((name) => (
          <Button key={name} label={name} isOn={name === engine} onPress={() => setEngine(name)} />
        ))}
        <Button label="Apply" onPress={apply} />
        <TextInput aria-label="Seconds" style={styles.seconds} value={time} onChangeText={setTime} />
        <Button label="Seek" onPress={seek} />
        <Button label="Live" onPress={() => view.current?.command('seekToLive', [])} />
      </View>
      <TextInput multiline aria-label="Props" style={styles.props} value={props} onChangeText={setProps} />
      <ScrollView role="log" style={styles.log}>
        {lines.map((line) => (
          <Text key={line.id} style={styles.line} numberOfLines={FREQUENT.has(line.name) ? 2 : 8}>
            <Text style={styles.name}>{line.name}</Text> {line.payload}
          </Text>
        ))}
      </ScrollView>
    </View>
  );
}

/** Adds how the player would handle the error if the first engine reported it during playback. */
function withVerdict({ error }: VideoEvents['onError']) {
  const { category } = categorizePlayerError(error);
  const info = { activeEngine: 'exo', allowMpvFallback: true, alreadyTried: false, hasLoadedOnce: true } as const;
  return { error, category, changesEngine: noSwitchReason({ ...info, category }) === null };
}

function read(text: string): (VideoProps & { engine?: string }) | null {
  try {
    const applied = JSON.parse(text) as { source?: VideoSource };
    return applied.source?.uri ? (applied as VideoProps & { engine?: string }) : null;
  } catch {
    return null;
  }
}

function Button({ label, isOn = false, onPress }: { label: string; isOn?: boolean; onPress: () => void }) {
  return (
    <Pressable role="button" aria-pressed={isOn} style={[styles.button, isOn && styles.on]} onPress={onPress}>
      <Text style={styles.label}>{label}</Text>
    </Pressable>
  );
}

const styles = StyleSheet.create({
  page: { flex: 1, backgroundColor: '#0b0f17' },
  screen: { width: '100%', aspectRatio: 16 / 9, maxHeight: '50%', backgroundColor: '#000' },
  row: { flexDirection: 'row', flexWrap: 'wrap', gap: 8, padding: 12 },
  button: { paddingVertical: 8, paddingHorizontal: 14, borderRadius: 18, backgroundColor: '#1d2636' },
  on: { backgroundColor: '#3d6df2' },
  label: { color: '#fff', fontWeight: '600' },
  seconds: { width: 64, borderRadius: 8, paddingHorizontal: 10, color: '#fff', backgroundColor: '#161d2a' },
  props: {
    height: 110,
    marginHorizontal: 12,
    padding: 10,
    borderRadius: 10,
    color: '#dbe4f5',
    backgroundColor: '#161d2a',
    fontFamily: 'monospace',
    fontSize: 12,
  },
  log: { flex: 1, padding: 12 },
  line: { marginBottom: 6, color: '#9fb0cc', fontFamily: 'monospace', fontSize: 12 },
  name: { color: '#fff', fontWeight: '700' },
});
