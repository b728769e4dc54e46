/*
 * Synthesizes background music from a few chords, without any recorded sound. `moodOf` maps a
 * title's genres to a mood, and `composeMusic` adds up pads, a bass and a random melody in two
 * float buffers, which it finally turns into interleaved integers. Notes that run past the end
 * continue at the beginning, which is what makes the loop seamless. The random numbers are seeded
 * from the mood's name, so a mood gives the same music each time.
 */
import type { Title } from '../library/library';

/** Chords are in semitones above `root`. The melody uses notes of the current chord. */
interface Mood {
  /**
   * Frequency in hertz of semitone 0.
   */
  root: number;
  chords: number[][];
  secondsPerChord: number;
  /** Probability of a melody note in each half second. */
  tune: number;
  /**
   * Scales the two overtones in `play`; 0 would leave a pure sine.
   */
  brightness: number;
}

const MOODS = {
  warm: {
    root: 130.8,
    chords: [
      [0, 4, 7, 14],
      [9, 12, 16, 19],
      [5, 9, 12, 19],
      [7, 11, 14, 17],
    ],
    secondsPerChord: 4,
    tune: 0.55,
    brightness: 0.5,
  },
  wonder: {
    root: 146.8,
    chords: [
      [0, 7, 11, 18],
      [2, 9, 14, 18],
      [-3, 4, 11, 16],
      [-5, 7, 11, 14],
    ],
    secondsPerChord: 6,
    tune: 0.4,
    brightness: 0.6,
  },
  dark: {
    root: 98,
    chords: [
      [0, 3, 7, 14],
      [-4, 3, 8, 12],
      [-2, 5, 8, 15],
      [-5, 2, 7, 11],
    ],
    secondsPerChord: 6,
    tune: 0.25,
    brightness: 0.25,
  },
  bold: {
    root: 110,
    chords: [
      [0, 7, 12, 15],
      [-4, 8, 12, 15],
      [3, 10, 15, 19],
      [-2, 10, 14, 17],
    ],
    secondsPerChord: 4,
    tune: 0.65,
    brightness: 0.7,
  },
  calm: {
    root: 123.5,
    chords: [
      [0, 7, 12, 16],
      [-3, 4, 9, 16],
      [5, 12, 16, 21],
      [-5, 7, 11, 14],
    ],
    secondsPerChord: 8,
    tune: 0.35,
    brightness: 0.35,
  },
} satisfies Record<string, Mood>;

export type MoodName = keyof typeof MOODS;

/**
 * The first match wins, so the order matters: a title with both Comedy and Horror is "dark".
 */
const BY_GENRE: [RegExp, MoodName][] = [
  [/Horror|Thriller|Crime|War/, 'dark'],
  [/Sci-Fi|Fantasy/, 'wonder'],
  [/Action|Western|Sport/, 'bold'],
  [/Comedy|Family|Kids|Romance/, 'warm'],
];

export function moodOf(title: Title): MoodName {
  return BY_GENRE.find(([pattern]) => pattern.test(title.genres.join()))?.[1] ?? 'calm';
}

export const SAMPLE_RATE = 32_000;
const STEP = 0.5;
/**
 * One full cycle. As the length is a power of two, `& 4095` both drops the fraction of an index
 * and wraps it around.
 */
const SINE = Float32Array.from({ length: 4096 }, (_, index) => Math.sin((2 * Math.PI * index) / 4096));

/** Composes music that can be looped, as 16-bit stereo samples. Yields regularly, so as not to block requests. */
export async function composeMusic(name: MoodName): Promise<Int16Array> {
  const mood: Mood = MOODS[name];
  // Aims at about 48 seconds but plays the chords at least twice: "warm" has 16 seconds per round
  // and gets 3 rounds, "calm" has 32 and gets 2, or 64 seconds.
  const rounds = Math.max(2, Math.round(48 / (mood.secondsPerChord * mood.chords.length)));
  const seconds = mood.secondsPerChord * mood.chords.length * rounds;
  const length = seconds * SAMPLE_RATE;
  const [left, right] = [new Float32Array(length), new Float32Array(length)];
  // Twelve semitones double the frequency. In "warm", semitone 9 gives 130.8 * 2^0.75, about 220
  // Hz.
  const pitch = (halfTones: number) => mood.root * 2 ** (halfTones / 12);
  let state = name.length * 7919;
  const random = () => {
    state = (Math.imul(state, 1103515245) + 12345) & 0x7fffffff;
    return state / 0x7fffffff;
  };
  const play = (at: number, lasts: number, frequency: number, volume: number, side: number, isPlucked: boolean) => {
    const count = Math.floor(lasts * SAMPLE_RATE);
    // Table steps per sample: 440 Hz advances by 56.32.
    const turn = (4096 * frequency) / SAMPLE_RATE;
    for (let i = 0; i < count; i++) {
      const t = i / count;
      // Plucked notes fade in over 90 samples, about 3 ms, to avoid a click, then decay. Others
      // swell and fade along half a sine cycle, which is never negative, so the root is defined.
      const shape = isPlucked ? Math.exp(-5 * t) * Math.min(1, i / 90) : Math.sqrt(SINE[(2048 * t) & 4095]!);
      const overtones = mood.brightness * (isPlucked ? Math.exp(-9 * t) : 0.4);
      const wave =
        SINE[(turn * i) & 4095]! +
        overtones * SINE[(2.003 * turn * i) & 4095]! +
        0.4 * overtones * SINE[(3.01 * turn * i) & 4095]!;
      const to = (Math.floor(at * SAMPLE_RATE) + i) % length;
      left[to]! += wave * shape * volume * (1 - side);
      right[to]! += wave * shape * volume * side;
    }
  };
  for (let chord = 0; chord < mood.chords.length * rounds; chord++) {
    await new Promise((resolve) => setImmediate(resolve));
    const notes = mood.chords[chord % mood.chords.length]!;
    const at = chord * mood.secondsPerChord;
    notes.forEach((note, index) => {
      // Two voices slightly out of tune beat against each other, which gives a fuller sound. Each
      // lasts half a chord longer than its own, blending into the next.
      for (const detune of [-0.04, 0.04]) {
        play(at, mood.secondsPerChord * 1.5, pitch(note + detune), 0.06, 0.25 + 0.17 * index, false);
      }
    });
    play(at, mood.secondsPerChord * 1.2, pitch(notes[0]! - 12), 0.13, 0.5, false);
    for (let beat = 0; beat < mood.secondsPerChord; beat += STEP) {
      // Each call of `random` moves the shared state on, so adding or reordering calls changes the
      // whole melody after it.
      if (random() > mood.tune) continue;
      const note = notes[Math.floor(random() * notes.length)]! + (random() > 0.6 ? 24 : 12);
      const side = 0.2 + 0.6 * random();
      for (const [echo, delay] of [
        [1, 0],
        [0.4, 0.375],
        [0.17, 0.75],
      ] as const) {
        // The middle echo comes from the opposite side.
        play(at + beat + delay, 1.8, pitch(note), 0.08 * echo, delay === 0.375 ? 1 - side : side, true);
      }
    }
  }
  const samples = new Int16Array(length * 2);
  for (let i = 0; i < length; i++) {
    if (i % SAMPLE_RATE === 0) await new Promise((resolve) => setImmediate(resolve));
    // `tanh` bends loud sums smoothly towards 1, so samples stay within 26,000 and can't overflow
    // 16 bits.
    samples[2 * i] = Math.tanh(left[i]! * 2.4) * 26_000;
    samples[2 * i + 1] = Math.tanh(right[i]! * 2.4) * 26_000;
  }
  return samples;
}
