/** What is done to a film's sound on its way out. */
interface SoundSettings {
  /** Quiet voices up, loud effects down. */
  nightMode: boolean;
  stereoDownmix: boolean;
}

/**
 * Puts the element's sound through a compressor and a two-channel mix when asked. The browser can't take an
 * element's sound back out of such a chain, so none is built before it is first wanted.
 */
export function createSound(element: HTMLMediaElement) {
  let applied = '';
  let chain: { context: AudioContext; source: MediaElementAudioSourceNode; stereo: GainNode } | undefined;
  return {
    apply({ nightMode, stereoDownmix }: SoundSettings): void {
      const wanted = `${nightMode} ${stereoDownmix}`;
      if (wanted === applied || (!chain && !nightMode && !stereoDownmix)) return;
      applied = wanted;
      if (!chain) {
        const context = new AudioContext();
        // The film's clock is that of its sound, so without a headset that was the only one it stands still. Paused, it waits
        // for Play. Chromium tries an output that has failed again only after a `suspend`.
        const pauseWhenStopped = () => {
          if (context.state === 'running' || context.state === 'closed') return;
          element.pause();
          context.suspend().catch(() => {});
        };
        for (const name of ['statechange', 'error']) context.addEventListener(name, pauseWhenStopped);
        const stereo = new GainNode(context, { channelCount: 2, channelCountMode: 'explicit' });
        chain = { context, source: context.createMediaElementSource(element), stereo };
      }
      const { context, source, stereo } = chain;
      source.disconnect();
      stereo.disconnect();
      // A headset in a call has one channel alone, and a computer without loudspeakers none. More than there are is an error.
      const most = context.destination.maxChannelCount;
      if (most > 0) context.destination.channelCount = stereoDownmix ? Math.min(2, most) : most;
      let end: AudioNode = source;
      const through = (node: AudioNode) => {
        end = end.connect(node);
      };
      if (stereoDownmix) through(stereo);
      if (nightMode) {
        // The compressor looks 6 ms ahead. With a slower attack, a bang would begin louder than without night mode.
        through(
          new DynamicsCompressorNode(context, { threshold: -42, knee: 18, ratio: 8, attack: 0.003, release: 0.3 }),
        );
        through(new GainNode(context, { gain: 1.6 }));
      }
      through(context.destination);
    },
    /** A chain made before the first touch of the page stays silent until it is told to go on. */
    wake(): void {
      if (chain?.context.state === 'suspended') chain.context.resume().catch(() => {});
    },
    close(): void {
      chain?.context.close().catch(() => {});
    },
  };
}
