interface SoundSettings {
  /** Makes quiet voices louder and loud effects quieter. */
  nightMode: boolean;
  stereoDownmix: boolean;
}

/**
 * Sends the element's sound through a compressor and a stereo mix, if requested. The audio graph is created when it is
 * first needed, since the browser can't disconnect an element from it again.
 */
export function createAudioEffects(element: HTMLMediaElement) {
  let applied = '';
  let chain: { context: AudioContext; source: MediaElementAudioSourceNode; stereo: GainNode } | undefined;
  return {
    apply({ nightMode, stereoDownmix }: SoundSettings): void {
      const wanted = `${nightMode} ${stereoDownmix}`;
      if (wanted === applied || (!chain && !nightMode && !stereoDownmix)) return;
      applied = wanted;
      if (!chain) {
        const context = new AudioContext();
        // The film's clock follows its sound, so it stops when the only output is lost. Pausing lets the user continue
        // with Play. Chromium retries a failed output only after `suspend`.
        const pauseWhenStopped = () => {
          if (context.state === 'running' || context.state === 'closed') return;
          element.pause();
          context.suspend().catch(() => {});
        };
        for (const name of ['statechange', 'error']) context.addEventListener(name, pauseWhenStopped);
        const stereo = new GainNode(context, { channelCount: 2, channelCountMode: 'explicit' });
        try {
          chain = { context, source: context.createMediaElementSource(element), stereo };
        } catch {
          // A browser extension for louder sound has connected the element first. The film plays without the effects.
          return void context.close();
        }
      }
      const { context, source, stereo } = chain;
      source.disconnect();
      stereo.disconnect();
      // A headset in a call has one channel, and a computer without speakers none. Setting more than available throws.
      const most = context.destination.maxChannelCount;
      if (most > 0) context.destination.channelCount = stereoDownmix ? Math.min(2, most) : most;
      let end: AudioNode = source;
      const through = (node: AudioNode) => {
        end = end.connect(node);
      };
      // Web Audio can't mix 7.1 down: it would keep only the first two channels, without the voices.
      through(new GainNode(context, { channelCount: 6, channelCountMode: 'clamped-max' }));
      if (stereoDownmix) through(stereo);
      if (nightMode) {
        // The attack is shorter than the 6 ms that the compressor looks ahead. Otherwise a bang would begin louder than
        // without night mode.
        through(
          new DynamicsCompressorNode(context, { threshold: -42, knee: 18, ratio: 8, attack: 0.003, release: 0.3 }),
        );
        // The compressor amplifies everything. This brings ordinary speech back to its own level.
        through(new GainNode(context, { gain: 0.5 }));
      }
      through(context.destination);
    },
    /** An `AudioContext` created before the first user action stays silent until it is resumed. */
    wake(): void {
      if (chain?.context.state === 'suspended') chain.context.resume().catch(() => {});
    },
    close(): void {
      chain?.context.close().catch(() => {});
    },
  };
}
